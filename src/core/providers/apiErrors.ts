import { failureText, WEB_PAGE_CAME } from '../../shared/failureText.ts';
import { type ClassedError, type KnownClass, withClass } from '../../shared/llmErrors.ts';

/** An error that a vendor's client made from a response: it has the HTTP status, a code or both. */
export type ApiError = ClassedError & { readonly status?: unknown; readonly code?: unknown };

/**
 * Clients put the empty fields on their connection errors too. Those never saw a response and must
 * keep the cause that says so.
 */
export function isApiError(failure: unknown): failure is ApiError {
  if (!(failure instanceof Error)) return false;
  const { status, code } = failure as ApiError;
  return (status ?? code) != null;
}

/** What status and code say: words for the front of the message, and the class where they tell it. */
export type ApiVerdict = readonly [words: string, errorClass?: KnownClass | undefined];

/**
 * The failure with its class: an error of the API also gets the words of that class in front, anything
 * else stays what it is.
 */
export function normaliseApiError(
  failure: unknown,
  judge: (status: number, code: unknown, text: string) => ApiVerdict,
): Error {
  const text = failureText(failure);
  if (!isApiError(failure)) return failure instanceof Error ? failure : new Error(text);
  const status = Number(failure.status ?? 0);
  const [words, errorClass] = judge(status, failure.code, text);
  const known = isOfProxy(status, text) ? 'WEB_PAGE' : (failure.errorClass ?? errorClass);
  return withClass(new Error(words + text), known);
}

/** A firewall that refuses a request says nothing of the key. */
export function isOfProxy(status: number, text: string): boolean {
  return status < 500 && text.includes(WEB_PAGE_CAME);
}
