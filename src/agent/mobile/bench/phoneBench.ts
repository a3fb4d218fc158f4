import { type Env, envText } from '../../../shared/env.ts';
import { type Budget, numberSwitch, openBudget } from '../../bakeoff/budget.ts';
import { readList } from '../../bakeoff/commandLine.ts';
import { googleKey } from '../../bakeoff/toolKeys.ts';
import { assertWritableFolder } from '../../bakeoff/outputFolder.ts';
import { createGoogleClient } from '../../providers/google/client.ts';
import type { MobileQuestionV1 } from '../relay/protocol.ts';
import type { AskedPhone } from './askPhone.ts';

export interface PhoneBench {
  readonly apiKey: string;
  readonly budget: Budget;
  readonly outDir: string;
  readonly isChosen: (question: { readonly id: string }) => boolean;
}

/**
 * What the environment tells a bench under its own prefix: `…_OUT_DIR`, `…_BUDGET_USD` and `…_ONLY`. Throws
 * before anything is paid for.
 */
export function openPhoneBench(
  prefix: string,
  defaultBudgetUsd: number,
  models: readonly string[],
  env: Env = process.env,
): PhoneBench {
  const outDir = envText(env, `${prefix}_OUT_DIR`);
  if (!outDir) throw new Error(`${prefix}_OUT_DIR required`);
  assertWritableFolder(outDir);
  const limitUsd = numberSwitch(`${prefix}_BUDGET_USD`, defaultBudgetUsd, env);
  const apiKey = googleKey(env);
  if (!apiKey) throw new Error('GOOGLE_GENERATIVE_AI_API_KEY missing');
  const budget = openBudget({ limitUsd, models, client: createGoogleClient({ apiKey }) });
  const only = readList(env[`${prefix}_ONLY`]);
  return {
    apiKey,
    budget,
    outDir,
    isChosen: ({ id }) => only.length === 0 || only.includes(id),
  };
}

/** How often each question is asked. */
export function repetitions(name: string, env: Env = process.env): number[] {
  const count = Math.max(1, Math.floor(numberSwitch(name, 3, env)));
  return Array.from({ length: count }, (_, index) => index + 1);
}

export function spokenQuestion(id: string, question: string, at: string): MobileQuestionV1 {
  return { id, at, question, briefDate: at.slice(0, 10), source: 'conversation' };
}

/** An answer, or why there is none. */
export function outcomeOf({ ok, answer, errorCode }: AskedPhone) {
  return ok ? { ok, answer } : { ok, errorCode };
}
