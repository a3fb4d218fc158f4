import type { LlmComplete, OnUsage } from '../../core/providers/contracts.ts';
import { createComplete } from '../../core/providers/createComplete.ts';
import type { GoogleModelsClient } from '../../core/providers/google/client.ts';
import { createGoogleCompleteFromClient } from '../../core/providers/google/complete.ts';
import { roleTunable } from '../../data/config/tunables.ts';
import { type Env, envLeadingInteger } from '../../shared/env.ts';

/**
 * Makes the quick completions of live surfacing. Throws immediately if the provider needs a key and
 * there is none.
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

/** Returns how much Gemini may think before it answers. By default it doesn't. */
export function resolveDetectThinkingBudget(env: Env = process.env): number {
  if (!env[BUDGET_VARIABLE]?.trim()) return roleTunable('surfacingDetect', 'thinkingBudget') ?? 0;
  return envLeadingInteger(env, BUDGET_VARIABLE) ?? 0;
}
