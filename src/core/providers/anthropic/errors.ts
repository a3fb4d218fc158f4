import { failureText } from '../../../shared/failureText.ts';
import { type KnownClass, withClass } from '../../../shared/llmErrors.ts';
import { isApiError, isOfProxy } from '../apiErrors.ts';

/** The client's own error with its class; what never saw a response stays as it is. */
export function withAnthropicClass(failure: unknown): unknown {
  if (!isApiError(failure) || typeof failure.status !== 'number') return failure;
  return withClass(failure, anthropicClassOf(failure.status, failureText(failure)));
}

/** The class of a failure by the HTTP status that the Messages API gave it. */
export function anthropicClassOf(status: number, text: string): KnownClass {
  if (isOfProxy(status, text)) return 'WEB_PAGE';
  // Used-up credit comes as a bad request.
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
