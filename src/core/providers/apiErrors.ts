import { failureText, WEB_PAGE_INSTEAD } from '../../shared/failureText.ts';
import { type ClassedError, type KnownClass, withClass } from '../../shared/llmErrors.ts';
import { demandedWait } from './demandedWait.ts';

/**
 * An error that a vendor's client made from a response. It has an HTTP status, a code, or both. Some
 * vendors also give it a type.
 */
type ApiError = ClassedError & {
  readonly status?: unknown;
  readonly code?: unknown;
  readonly type?: unknown;
  readonly headers?: unknown;
};

/**
 * Clients also set these fields on connection errors, but leave them empty. Those errors never saw a
 * response, and must keep the cause that says so.
 */
export function isApiError(failure: unknown): failure is ApiError {
  if (!(failure instanceof Error)) return false;
  const { status, code } = failure as ApiError;
  return (status ?? code) != null;
}

/**
 * What the status and code mean: words to put before the message, and the class if they determine it.
 */
export type ApiVerdict = readonly [words: string, errorClass?: KnownClass | undefined];

/**
 * Adds the class to a failure. An API error also gets the words for that class before its message;
 * anything else stays unchanged. `judge` gets the vendor's code for the error, or else its type.
 */
export function normaliseApiError(
  failure: unknown,
  judge: (status: number, reason: unknown, text: string) => ApiVerdict,
): Error {
  const text = failureText(failure);
  if (!isApiError(failure)) return failure instanceof Error ? failure : new Error(text);
  const status = Number(failure.status ?? 0);
  const [words, errorClass] = judge(status, failure.code ?? failure.type, text);
  const known = isWebPage(status, text) ? 'BLOCKED' : (failure.errorClass ?? errorClass);
  const { retryAfterMs = demandedWait(failure.headers, text) } = failure;
  return Object.assign(withClass(new Error(words + text), known), { retryAfterMs });
}

/**
 * Returns whether somebody refused the request. That may be the network: only the vendor's own code or
 * type shows that it is about the key.
 */
export const isRefusal = (status: number): boolean => [401, 403, 407].includes(status);

/** The server gave up waiting, or another request was in its way. Neither is about this one. */
export const isServerTrouble = (status: number): boolean => [408, 409].includes(status);

/** If a firewall refuses a request with a web page, that says nothing about the key. */
export function isWebPage(status: number, text: string): boolean {
  return status < 500 && text.includes(WEB_PAGE_INSTEAD);
}

/** What a gateway's own JSON, sent with a successful status, counts as. */
export function foreignAnswer(): Error {
  return withClass(
    new Error('the answer came from something between here and the vendor'),
    'BLOCKED',
  );
}
