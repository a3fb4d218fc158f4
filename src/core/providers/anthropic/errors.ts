import { failureText } from '../../../shared/failureText.ts';
import { type KnownClass, withClass } from '../../../shared/llmErrors.ts';
import { isApiError, isRefusal, isWebPage } from '../apiErrors.ts';
import { demandedWait } from '../demandedWait.ts';

/** Adds the class to an error of the client. Errors without a response are returned unchanged. */
export function withAnthropicClass(failure: unknown): unknown {
  if (!isApiError(failure) || typeof failure.status !== 'number') return failure;
  const text = failureText(failure);
  const retryAfterMs = demandedWait(failure.headers, text);
  const errorClass = anthropicClassOf(failure.status, failure.type, text);
  return Object.assign(withClass(failure, errorClass), { retryAfterMs });
}

/**
 * Returns the class of a failure from the HTTP status of the Messages API and the type that the API
 * gives the error.
 */
export function anthropicClassOf(status: number, type: unknown, text: string): KnownClass {
  if (isWebPage(status, text)) return 'BLOCKED';
  if (status === 400 && OUT_OF_CREDIT.test(text)) return 'CREDITS';
  // In countries that it doesn't serve, the API refuses requests too.
  if (isRefusal(status)) return KEY_REFUSALS.includes(type) ? 'AUTH' : 'BLOCKED';
  return CLASSES[status] ?? (status >= 500 ? 'SERVER' : 'ERROR');
}

/** When credit runs out, or the account's own limit is reached, the API answers with "bad request". */
const OUT_OF_CREDIT = /credit balance|reached your specified api usage limits/i;

const KEY_REFUSALS: readonly unknown[] = ['authentication_error', 'permission_error'];

const CLASSES: Readonly<Record<number, KnownClass>> = {
  402: 'CREDITS',
  404: 'MODEL',
  408: 'SERVER',
  409: 'SERVER',
  429: 'RATE_LIMIT',
  503: 'OVERLOADED',
  529: 'OVERLOADED',
};
