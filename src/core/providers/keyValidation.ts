/*
 * Finds out whether a provider accepts an API key by sending one tiny request with it.
 * validateProviderKey supplies the real request, and validateProviderKeyWithPing does the rest
 * with whatever ping it is given: it picks the model, runs the ping, and turns a failure into a
 * class and a sentence for the user. A failed ping is returned as a result, not thrown.
 */
import { isProviderId, keyServiceForProvider, type ProviderId } from '../../models/providerIds.ts';
import { resolveRoleModel } from '../../models/roleModels.ts';
import type { Env } from '../../shared/env.ts';
import { maskedError } from '../../shared/failureText.ts';
import { type FailureClass, failureClassOf } from '../../shared/llmErrors.ts';
import { isTransientNetworkError } from '../../shared/transientNetworkError.ts';
import { createAnthropicClient } from './anthropic/client.ts';
import { createAnthropicAsk } from './anthropic/complete.ts';
import { createGoogleClient } from './google/client.ts';
import { createGoogleAsk } from './google/complete.ts';
import { createOpenAIClient } from './openai/client.ts';
import { createOpenAIAsk } from './openai/complete.ts';
import { normaliseProviderError } from './providerErrors.ts';
import type { AskOnce } from './retryCutOffAnswers.ts';

/** The providers that need a key. */
export type KeyedProvider = Exclude<ProviderId, 'local'>;

/**
 * The first, third, fourth and fifth of these classes are folded into NETWORK or ERROR by
 * validationClass, so humanMessage needs no text for them.
 */
export type ValidationErrorClass = Exclude<
  FailureClass,
  'TIMEOUT' | 'NO_KEY' | 'BLOCKED' | 'SERVER' | 'REFUSED'
>;

/** `message` is shown unchanged. */
export type ValidationResult =
  | { ok: true }
  | { ok: false; errorClass: ValidationErrorClass; message: string };

/** Sends the provider a request with the key. Only whether it answers matters. */
export type PingFn = (apiKey: string, model: string) => Promise<unknown>;

/** OpenAI's reasoning models reject anything lower. */
export const VALIDATION_PING_MAX_TOKENS = 16;
/**
 * One minute, for the Anthropic and OpenAI clients.
 */
const PING_TIMEOUT_MS = 60_000;

/**
 * Returns the gather's model, the most demanding one that a meeting needs, so a key that passes can run
 * captures. Ignores pushed models. Empty for a provider without keys.
 */
export function validationModelFor(provider: string, env: Env = process.env): string {
  return isKeyedProvider(provider) ? resolveRoleModel('surfacingGather', env, provider) : '';
}

/** Tests a key with one tiny call. */
export async function validateProviderKey(
  provider: KeyedProvider,
  apiKey: string,
): Promise<ValidationResult> {
  // The client is created inside the ping, so a failure to create it is classified like a failed
  // request.
  return await validateProviderKeyWithPing(provider, apiKey, async (key, model) => {
    // Without the retries of completions, so that a problem is reported immediately.
    const ask = await askFor(provider, key, model);
    await ask({ prompt: 'ping', maxTokens: VALIDATION_PING_MAX_TOKENS, temperature: 0 });
  });
}

export async function validateProviderKeyWithPing(
  provider: string,
  apiKey: string,
  ping: PingFn,
): Promise<ValidationResult> {
  const model = validationModelFor(provider);
  // A provider that needs no key has no validation model, so it ends here without a request.
  if (!model) return { ok: false, errorClass: 'ERROR', message: `Unknown provider: ${provider}` };
  try {
    await ping(apiKey, model);
    return { ok: true };
  } catch (failure) {
    const normalised = normaliseProviderError(provider, failure);
    // The key is passed along to be masked, because the message is logged and, for the class
    // ERROR, shown to the user.
    const { message } = maskedError(normalised, [apiKey]);
    const errorClass = validationClass(normalised);
    console.warn(
      `[validateProviderKey] ping failed provider=${provider} model=${model} class=${errorClass}: ${message}`,
    );
    return { ok: false, errorClass, message: humanMessage(errorClass, message, provider) };
  }
}

export function isKeyedProvider(value: unknown): value is KeyedProvider {
  // The first check narrows the unknown value to a provider, which the second one needs.
  return isProviderId(value) && keyServiceForProvider(value) !== undefined;
}

async function askFor(provider: KeyedProvider, apiKey: string, model: string): Promise<AskOnce> {
  // There is no default, so the compiler points here when another provider with a key is added.
  switch (provider) {
    case 'anthropic':
      return createAnthropicAsk(await createAnthropicClient(apiKey, PING_TIMEOUT_MS), model);
    case 'openai': {
      const client = await createOpenAIClient({ apiKey, timeoutMs: PING_TIMEOUT_MS });
      return createOpenAIAsk(client, model);
    }
    case 'google':
      return createGoogleAsk(createGoogleClient({ apiKey }), model);
  }
}

function validationClass(failure: Error): ValidationErrorClass {
  const found = failureClassOf(failure);
  if (found === 'BLOCKED') return 'NETWORK';
  if (found === 'SERVER' || found === 'REFUSED') return 'ERROR';
  if (found !== 'TIMEOUT') return found;
  // A timeout counts as a network problem only if the error itself looks like a passing connection
  // failure.
  return isTransientNetworkError(failure) ? 'NETWORK' : 'ERROR';
}

function humanMessage(errorClass: ValidationErrorClass, message: string, provider: string): string {
  switch (errorClass) {
    case 'AUTH':
      return 'Invalid API key — please check and re-enter.';
    case 'RATE_LIMIT':
      return 'Rate limit hit — try again in a moment.';
    case 'CREDITS':
      // Google's two cases need different advice and are told apart by the message: "free tier",
      // "free-tier" and "FreeTier" all match the pattern below.
      if (provider !== 'google') return 'Out of credits — top up your account to continue.';
      // On Google, billing belongs to the key's project, not to an account.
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
      // The only class that passes on the provider's own words; the fixed sentence steps in when
      // there are none.
      return message || 'Unexpected error — please try again.';
  }
}
