import { failureText } from '../../../shared/failureText.ts';

/** An error with the API's HTTP status or its own status code, either of which may be empty. */
type ApiError = Error & { readonly status?: unknown; readonly code?: unknown };

function isGoogleError(failure: unknown): failure is ApiError {
  return failure instanceof Error && ('status' in failure || 'code' in failure);
}

/**
 * The failure as an error whose message the shared classifier can read: an error of the API gets the
 * words of its class in front, anything else stays what it is.
 */
export function normaliseGoogleError(failure: unknown): Error {
  if (!isGoogleError(failure)) {
    return failure instanceof Error ? failure : new Error(failureText(failure));
  }
  return new Error(classWords(Number(failure.status ?? 0), failure.code) + failure.message);
}

function classWords(status: number, code: unknown): string {
  if (code === 'API_KEY_INVALID') return '401 invalid api key: ';
  // The API has no class of its own for used-up credit.
  if (status === 429 || code === 'RESOURCE_EXHAUSTED') return '429 rate limit exceeded: ';
  if (status === 404 || code === 'NOT_FOUND') return '404 not_found unknown model: ';
  if (status === 503 || code === 'UNAVAILABLE') return '529 overloaded: ';
  return status >= 500 ? `${status} server error: ` : '';
}
