import { normaliseApiError } from '../apiErrors.ts';

/** The failure as an error whose message the shared classifier can read. */
export function normaliseGoogleError(failure: unknown): Error {
  return normaliseApiError(failure, classWords);
}

function classWords(status: number, code: unknown): string {
  if (code === 'API_KEY_INVALID') return '401 invalid api key: ';
  // The API has no class of its own for used-up credit.
  if (status === 429 || code === 'RESOURCE_EXHAUSTED') return '429 rate limit exceeded: ';
  if (status === 404 || code === 'NOT_FOUND') return '404 not_found unknown model: ';
  if (status === 503 || code === 'UNAVAILABLE') return '529 overloaded: ';
  return status >= 500 ? `${status} server error: ` : '';
}
