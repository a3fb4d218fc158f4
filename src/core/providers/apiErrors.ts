import { failureText } from '../../shared/failureText.ts';

/** An error that a vendor's client made from a response: it has the HTTP status, a code or both. */
export type ApiError = Error & { readonly status?: unknown; readonly code?: unknown };

/**
 * Clients put the empty fields on their connection errors too. Those never saw a response and must
 * keep the cause that says so.
 */
export function isApiError(failure: unknown): failure is ApiError {
  if (!(failure instanceof Error)) return false;
  const { status, code } = failure as ApiError;
  return (status ?? code) != null;
}

/**
 * The failure as an error whose message the shared classifier can read: an error of the API gets the
 * words of its class in front, anything else stays what it is.
 */
export function normaliseApiError(
  failure: unknown,
  classWords: (status: number, code: unknown) => string,
): Error {
  const text = failureText(failure);
  if (!isApiError(failure)) return failure instanceof Error ? failure : new Error(text);
  return new Error(classWords(Number(failure.status ?? 0), failure.code) + text);
}
