import { join } from 'node:path';

import { createGoogleClient } from '../../core/providers/google/client.ts';
import { type Env, envText } from '../../shared/env.ts';
import { type Budget, openBudget } from './budget.ts';
import { readList } from './commandLine.ts';
import { assertWritableFile } from './outputFolder.ts';
import { googleKey } from './toolKeys.ts';

export interface PaidBench {
  readonly apiKey: string;
  readonly budget: Budget;
  /** The file that gets a line for each run. */
  readonly results: string;
}

/**
 * Reads a bench's settings from the environment: `…_OUT_DIR` and `…_BUDGET_USD`, with its own prefix.
 * Throws before anything is paid for.
 */
export function openPaidBench(
  prefix: string,
  defaultBudgetUsd: number,
  models: readonly string[],
  env: Env = process.env,
): PaidBench {
  const outDir = envText(env, `${prefix}_OUT_DIR`);
  if (!outDir) throw new Error(`${prefix}_OUT_DIR required`);
  const results = join(outDir, 'results.jsonl');
  assertWritableFile(results);
  const limitUsd = numberSwitch(`${prefix}_BUDGET_USD`, defaultBudgetUsd, env);
  const apiKey = googleKey(env);
  if (!apiKey) throw new Error('GOOGLE_GENERATIVE_AI_API_KEY missing (KELVO_LIVE_EVALS=1?)');
  const budget = openBudget({ limitUsd, models, client: createGoogleClient({ apiKey }) });
  return { apiKey, budget, results };
}

/**
 * Returns the questions that the variable names, or all of them if it isn't set. Throws for an unknown
 * one.
 */
export function chosenQuestions<Question extends { readonly id: string }>(
  name: string,
  questions: readonly Question[],
  env: Env = process.env,
): Question[] {
  const only = readList(env[name]);
  const ids = questions.map(({ id }) => id);
  const unknown = only.filter((id) => !ids.includes(id));
  if (unknown.length > 0) {
    throw new Error(`${name}: unknown: ${unknown.join(', ')} (available: ${ids.join(', ')})`);
  }
  return questions.filter(({ id }) => only.length === 0 || only.includes(id));
}

/** Returns the numbers of the repetitions of each question, from 1. */
export function repetitions(name: string, otherwise = 3, env: Env = process.env): number[] {
  const count = numberSwitch(name, otherwise, env);
  if (!Number.isInteger(count) || count === 0) {
    throw new Error(`${name} must be a whole number above 0, not "${count}"`);
  }
  return Array.from({ length: count }, (_, index) => index + 1);
}

/**
 * Returns a number from the environment. Throws if it can't be read, since "ten" would mean no limit at
 * all.
 */
export function numberSwitch(name: string, otherwise: number, env: Env = process.env): number {
  const text = envText(env, name);
  if (text === undefined) return otherwise;
  const number = Number(text);
  if (Number.isFinite(number) && number >= 0) return number;
  throw new Error(`${name} must be a number, not "${text}"`);
}
