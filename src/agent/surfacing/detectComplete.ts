import type { LlmComplete, OnUsage } from '../../core/providers/contracts.ts';
import { createComplete } from '../../core/providers/createComplete.ts';
import type { GoogleModelsClient } from '../../core/providers/google/client.ts';
import { createGoogleCompleteFromClient } from '../../core/providers/google/complete.ts';
import { roleTunable } from '../../data/config/tunables.ts';
import { type Env, envLeadingInteger } from '../../shared/env.ts';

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
