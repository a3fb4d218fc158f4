/**
 * Everything about Gemini's failures: what the vendor's client throws becomes an error with the API's
 * own words, whose class the program's keywords can tell.
 */
import { maskedError, WEB_PAGE_CAME } from '../../../shared/failureText.ts';
import {
  asRecord,
  parseJson,
  recordsOf,
  textField,
  type UnknownRecord,
} from '../../../shared/input.ts';
import { maskSecrets } from '../../../shared/maskSecrets.ts';
import { isApiError, normaliseApiError } from '../apiErrors.ts';

/**
 * The client's own errors carry the raw reply as their message and no code. These have the API's
 * message, its HTTP status and the most telling of its codes.
 */
export function readGoogleFailure(failure: unknown, apiKey: string): Error {
  // The client takes whatever came with a good status for JSON.
  if (failure instanceof SyntaxError) return new Error(WEB_PAGE_CAME);
  const error = isApiError(failure) ? asRecord(parseJson(failure.message))['error'] : undefined;
  const message = textField(error, 'message');
  if (!isApiError(failure) || message === undefined) return maskedError(failure, [apiKey]);
  const { status } = failure;
  const details = recordsOf(asRecord(error)['details']);
  const wait = status === 429 ? shortWait(details) : undefined;
  const isWrongKey = details.some(({ reason }) => reason === 'API_KEY_INVALID');
  return Object.assign(
    new Error(
      wait ? `Too many requests for now, again in ${wait}.` : maskSecrets(message, [apiKey]),
    ),
    { status, code: isWrongKey ? 'API_KEY_INVALID' : textField(error, 'status') },
  );
}

const SHORT_WAIT_S = 120;

/**
 * How soon a limit is over, when that is soon. The API speaks of billing whenever it refuses a call
 * for its rate, and that must not read as an account without credit, which stops automatic runs until
 * the engineer acts. A used-up day does: it comes with a short wait too.
 */
function shortWait(details: readonly UnknownRecord[]): string | undefined {
  const quotas = details.flatMap(({ violations }) => recordsOf(violations));
  if (quotas.some((quota) => /PerDay/i.test(textField(quota, 'quotaId') ?? ''))) return undefined;
  const wait = details.map((detail) => textField(detail, 'retryDelay')).find(Boolean);
  return wait && Number.parseFloat(wait) <= SHORT_WAIT_S ? wait : undefined;
}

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
