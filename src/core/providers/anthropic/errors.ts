import { failureText } from '../../../shared/failureText.ts';
import { type KnownClass, withClass } from '../../../shared/llmErrors.ts';
import { isApiError, isFromProxy } from '../apiErrors.ts';

/** Adds the class to an error of the client. Errors without a response are returned unchanged. */
export function withAnthropicClass(failure: unknown): unknown {
  if (!isApiError(failure) || typeof failure.status !== 'number') return failure;
  return withClass(failure, anthropicClassOf(failure.status, failureText(failure)));
}

/** Returns the class of a failure from the HTTP status of the Messages API. */
export function anthropicClassOf(status: number, text: string): KnownClass {
  if (isFromProxy(status, text)) return 'WEB_PAGE';
  // When credit runs out, the API answers with "bad request".
  if (status === 400 && /credit balance/i.test(text)) return 'CREDITS';
  return CLASSES[status] ?? (status >= 500 ? 'SERVER' : 'ERROR');
}

const CLASSES: Readonly<Record<number, KnownClass>> = {
  401: 'AUTH',
  402: 'CREDITS',
  403: 'AUTH',
  404: 'MODEL',
  429: 'RATE_LIMIT',
  503: 'OVERLOADED',
  529: 'OVERLOADED',
};
