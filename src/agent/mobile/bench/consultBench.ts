/*
 * Sets up the consult memory benches from environment variables and shapes what goes into and
 * comes out of each run. openConsultBench comes first and supplies key, model, budget and arms. A
 * bench then builds questions with spokenQuestion, turns the arm into the memory switch with
 * consultMemoryOf, and reduces the result with outcomeOf.
 */
import { type Env, envText } from '../../../shared/env.ts';
import { type Budget, numberSwitch, openBudget } from '../../bakeoff/budget.ts';
import { readList } from '../../bakeoff/commandLine.ts';
import { createGoogleClient } from '../../providers/google/client.ts';
import { resolveRoleModel } from '../../providers/roleModels.ts';
import type { MobileQuestionV1 } from '../relay/protocol.ts';
import type { AskedPhone } from './askPhone.ts';

export interface ConsultBench {
  readonly apiKey: string;
  readonly model: string;
  readonly budget: Budget;
  readonly outDir: string;
  /** "off" leaves out what was asked before; any other one is as in the program. */
  readonly arms: readonly string[];
  isChosen(question: { readonly id: string }): boolean;
}

/** What the benches of consult memory are told by the environment. Throws before anything is paid for. */
export function openConsultBench(
  defaultBudgetUsd: number,
  otherModels: readonly string[] = [],
  env: Env = process.env,
): ConsultBench {
  const outDir = envText(env, 'CM_OUT_DIR');
  if (!outDir) throw new Error('CM_OUT_DIR required');
  const limitUsd = numberSwitch('CM_BUDGET_USD', defaultBudgetUsd, env);
  const apiKey = envText(env, 'GOOGLE_GENERATIVE_AI_API_KEY') ?? envText(env, 'GOOGLE_API_KEY');
  if (!apiKey) throw new Error('GOOGLE_GENERATIVE_AI_API_KEY missing');
  const model = resolveRoleModel('conversationAnswer', env, 'google');
  // The budget covers the answering model and any others the bench pays for, such as one passed in
  // otherModels.
  const budget = openBudget({
    limitUsd,
    models: [model, ...otherModels],
    client: createGoogleClient({ apiKey }),
  });
  const only = readList(env['CM_ONLY']);
  return {
    apiKey,
    model,
    budget,
    outDir,
    arms: readList(envText(env, 'CM_ARMS') ?? 'off,on'),
    // An empty CM_ONLY list chooses every question.
    isChosen: ({ id }) => only.length === 0 || only.includes(id),
  };
}

export function spokenQuestion(id: string, question: string, at: string): MobileQuestionV1 {
  // The brief's date is the first ten characters of the time: "2026-09-30T15:00:00.000Z" gives
  // "2026-09-30". It is therefore the date as written in the string, not converted to local time.
  return { id, at, question, briefDate: at.slice(0, 10), source: 'conversation' };
}

/**
 * Undefined leaves the switch unset, so the memory is loaded; prepareRun skips it only for "off".
 */
export const consultMemoryOf = (arm: string) => (arm === 'off' ? ('off' as const) : undefined);

/** An answer, or why there is none. */
export function outcomeOf({ ok, answer, errorCode }: AskedPhone) {
  return ok ? { ok, answer } : { ok, errorCode };
}
