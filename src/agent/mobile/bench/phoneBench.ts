import { join } from 'node:path';

import { type Env, envText } from '../../../shared/env.ts';
import { type Budget, numberSwitch, openBudget } from '../../bakeoff/toolkit/budget.ts';
import { readList } from '../../bakeoff/toolkit/commandLine.ts';
import { assertWritableFile } from '../../bakeoff/toolkit/outputFolder.ts';
import { googleKey } from '../../bakeoff/toolkit/toolKeys.ts';
import { createGoogleClient } from '../../providers/google/client.ts';
import type { MobileQuestionV1 } from '../relay/protocol.ts';
import type { AskedPhone } from './askPhone.ts';

export interface PhoneBench {
  readonly apiKey: string;
  readonly budget: Budget;
  /** Gets a line for each run. */
  readonly results: string;
}

/**
 * What the environment tells a bench under its own prefix: `…_OUT_DIR` and `…_BUDGET_USD`. Throws before
 * anything is paid for.
 */
export function openPhoneBench(
  prefix: string,
  defaultBudgetUsd: number,
  models: readonly string[],
  env: Env = process.env,
): PhoneBench {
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

export function spokenQuestion(id: string, question: string, at: string): MobileQuestionV1 {
  return { id, at, question, briefDate: at.slice(0, 10), source: 'conversation' };
}

/** An answer, or why there is none. */
export function outcomeOf({ ok, answer, errorCode }: AskedPhone) {
  return ok ? { ok, answer } : { ok, errorCode };
}
