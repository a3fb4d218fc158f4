import { roleTunable } from '../../config/tunables.ts';
import { type Env, envLeadingInteger } from '../../shared/env.ts';
import type { LlmComplete, OnUsage } from '../providers/contracts.ts';
import { createComplete } from '../providers/createComplete.ts';
import type { GoogleModelsClient } from '../providers/google/client.ts';
import { createGoogleCompleteFromClient } from '../providers/google/complete.ts';

/**
 * The quick completions of live surfacing. Throws at once when a key that the provider needs is
 * missing.
 */
export function createDetectComplete(
  provider: string,
  apiKey: string,
  model: string,
  onUsage?: OnUsage,
  googleClient?: GoogleModelsClient,
): LlmComplete {
  const thinkingBudget = resolveDetectThinkingBudget();
  if (googleClient) {
    return createGoogleCompleteFromClient(googleClient, model, onUsage, thinkingBudget);
  }
  return createComplete(provider, { apiKey, model, onUsage, thinkingBudget });
}

const BUDGET_VARIABLE = 'KELVO_DETECT_THINKING_BUDGET';

/** How much Gemini may think before it answers: not at all, unless it is told otherwise. */
export function resolveDetectThinkingBudget(env: Env = process.env): number {
  if (!env[BUDGET_VARIABLE]?.trim()) return roleTunable('surfacingDetect', 'thinkingBudget') ?? 0;
  return envLeadingInteger(env, BUDGET_VARIABLE) ?? 0;
}
