import { maskedError } from '../../shared/failureText.ts';
import { classifyLlmError, type LlmErrorCode } from '../../shared/llmErrors.ts';
import { isTransientNetworkError } from '../../shared/transientRetry.ts';
import { createAnthropicComplete } from './anthropic/complete.ts';
import type { LlmComplete } from './contracts.ts';
import { createGoogleComplete } from './google/complete.ts';
import { createOpenAIComplete } from './openai/complete.ts';
import type { ProviderId } from './providerIds.ts';
import { normaliseProviderError } from './providerErrors.ts';
import { resolveRoleModel } from './roleModels.ts';

/** The providers that have a key. */
export type KeyedProvider = Exclude<ProviderId, 'local'>;

export type ValidationErrorClass = Exclude<LlmErrorCode, 'TIMEOUT'> | 'NETWORK';

/** `message` is shown as it is. */
export type ValidationResult =
  | { ok: true }
  | { ok: false; errorClass: ValidationErrorClass; message: string };

/** OpenAI's reasoning models refuse less. */
const VALIDATION_PING_MAX_TOKENS = 16;
const PING_TIMEOUT_MS = 60_000;

/**
 * Tries a key with one tiny call to the gather's model, the most demanding one that a meeting needs:
 * a key that passes can run captures. Pushed models aren't asked.
 */
export async function validateProviderKey(
  provider: KeyedProvider,
  apiKey: string,
): Promise<ValidationResult> {
  const model = resolveRoleModel('surfacingGather', process.env, provider);
  const complete = completeFor(provider, apiKey, model);
  try {
    await complete({ prompt: 'ping', maxTokens: VALIDATION_PING_MAX_TOKENS, temperature: 0 });
    return { ok: true };
  } catch (failure) {
    const normalised = normaliseProviderError(provider, failure);
    const { message } = maskedError(normalised, [apiKey]);
    const errorClass = validationClass(classifyLlmError(normalised), failure);
    console.warn(
      `[validateProviderKey] ping failed provider=${provider} model=${model} class=${errorClass}: ${message}`,
    );
    return { ok: false, errorClass, message: humanMessage(errorClass, message, provider) };
  }
}

function completeFor(provider: KeyedProvider, apiKey: string, model: string): LlmComplete {
  switch (provider) {
    case 'anthropic':
      return createAnthropicComplete(apiKey, model, undefined, PING_TIMEOUT_MS);
    case 'openai':
      return createOpenAIComplete(apiKey, model, { timeoutMs: PING_TIMEOUT_MS });
    case 'google':
      return createGoogleComplete(apiKey, model);
  }
}

/** The network explains only what no other class does: a refused key may speak of time-outs too. */
function validationClass(code: LlmErrorCode, failure: unknown): ValidationErrorClass {
  if (code !== 'ERROR' && code !== 'TIMEOUT') return code;
  return isTransientNetworkError(failure) ? 'NETWORK' : 'ERROR';
}

function humanMessage(
  errorClass: ValidationErrorClass,
  message: string,
  provider: KeyedProvider,
): string {
  switch (errorClass) {
    case 'AUTH':
      return 'Invalid API key — please check and re-enter.';
    case 'RATE_LIMIT':
      return 'Rate limit hit — try again in a moment.';
    case 'CREDITS':
      if (provider !== 'google') return 'Out of credits — top up your account to continue.';
      // Billing belongs to the key's project there, not to an account.
      return /free.?tier/i.test(message)
        ? "This key is on Google's free tier and has used up its limit. In Google AI Studio, set up billing for the key's project, then try again."
        : "This key's prepaid credits have run out. In Google AI Studio, add credits to the key's project under billing, then try again.";
    case 'MODEL':
      return 'Model unavailable — the validation model may have been retired.';
    case 'OVERLOADED':
      return 'Provider is overloaded — try again in a moment.';
    case 'NETWORK':
      return "Couldn't reach the provider from this network — the request never got a response, so your key was not the problem. A VPN or corporate proxy is the usual cause; trying a phone hotspot is the quickest way to confirm it.";
    case 'ERROR':
      return message || 'Unexpected error — please try again.';
  }
}
