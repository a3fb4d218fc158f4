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
  /** Gets a line for each run. */
  readonly results: string;
}

/**
 * What the environment tells a bench under its own prefix: `…_OUT_DIR` and `…_BUDGET_USD`. Throws before
 * anything is paid for.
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

/** Those that the variable names, all without it. One that isn't there is refused. */
export function chosenQuestions<Question extends { readonly id: string }>(
  name: string,
  questions: readonly Question[],
  env: Env = process.env,
): Question[] {
  const only = readList(env[name]);
  const ids = questions.map(({ id }) => id);
  const unknown = only.filter((id) => !ids.includes(id));
  if (unknown.length > 0) {
    throw new Error(`${name}: not known: ${unknown.join(', ')} (there are ${ids.join(', ')})`);
  }
  return questions.filter(({ id }) => only.length === 0 || only.includes(id));
}

/** How often each question is asked. */
export function repetitions(name: string, otherwise = 3, env: Env = process.env): number[] {
  const count = numberSwitch(name, otherwise, env);
  if (!Number.isInteger(count) || count === 0) {
    throw new Error(`${name} must be a whole number above 0, not "${count}"`);
  }
  return Array.from({ length: count }, (_, index) => index + 1);
}

/** A number from the environment. One that can't be read is refused: "ten" would be no limit at all. */
export function numberSwitch(name: string, otherwise: number, env: Env = process.env): number {
  const text = envText(env, name);
  if (text === undefined) return otherwise;
  const number = Number(text);
  if (Number.isFinite(number) && number >= 0) return number;
  throw new Error(`${name} must be a number, not "${text}"`);
}
