import { roleTunable } from '../../../data/config/tunables.ts';
import type { ModelId } from '../../../models/modelTable.ts';
import { type Env, envNumber, envText, envLeadingInteger } from '../../../shared/env.ts';

const DEFAULT_ASR_MODEL = 'gemini-3-flash-preview' satisfies ModelId<'google'>;

/** The page records the far end on channel 0 and the engineer's microphone on channel 1. */
const DEFAULT_SELF_CHANNEL = 1;

export function resolveAsrModel(env: Env): string {
  return envText(env, 'KELVO_ASR_MODEL') ?? DEFAULT_ASR_MODEL;
}

/** The variable overrides the signed configuration, whatever its value; 0 turns thinking off. */
export function resolveThinkingBudget(env: Env, explicit?: number): number {
  if (explicit !== undefined) return explicit;
  const name = 'KELVO_ASR_THINKING_BUDGET';
  const isSet = envText(env, name) !== undefined;
  return (isSet ? envNumber(env, name) : roleTunable('asr', 'thinkingBudget')) ?? 0;
}

export function resolveSelfChannel(env: Env, explicit?: number): number {
  return explicit ?? envLeadingInteger(env, 'KELVO_ASR_SELF_CHANNEL') ?? DEFAULT_SELF_CHANNEL;
}

/** Whether a window reports the lines dropped because its audio can't have contained them. */
export function resolveReportDropped(env: Env, explicit?: boolean): boolean {
  return explicit ?? ['1', 'true'].includes(env['KELVO_ASR_REPORT_DROPPED'] ?? '');
}
