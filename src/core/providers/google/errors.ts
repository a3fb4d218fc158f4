/**
 * Turns what the vendor's client throws into errors with the Gemini API's own message and the right
 * class.
 */
import { maskedError, WEB_PAGE_INSTEAD } from '../../../shared/failureText.ts';
import {
  asRecord,
  parseJson,
  recordsOf,
  textField,
  type UnknownRecord,
} from '../../../shared/input.ts';
import { withClass } from '../../../shared/llmErrors.ts';
import { maskSecrets } from '../../../shared/maskSecrets.ts';
import {
  type ApiVerdict,
  isApiError,
  isRefusal,
  isServerTrouble,
  normaliseApiError,
} from '../apiErrors.ts';
import { readDuration } from '../demandedWait.ts';

/**
 * The client's own errors have no code and the raw reply as their message. These have the API's
 * message, its HTTP status and the most specific of its codes.
 */
export function readGoogleFailure(failure: unknown, apiKey: string): Error {
  // The client assumes that every successful response is JSON.
  if (failure instanceof SyntaxError) {
    return withClass(new Error(WEB_PAGE_INSTEAD), 'BLOCKED');
  }
  const error = isApiError(failure) ? asRecord(parseJson(failure.message))['error'] : undefined;
  const message = textField(error, 'message');
  if (!isApiError(failure) || message === undefined) return maskedError(failure, [apiKey]);
  const { status } = failure;
  const details = recordsOf(asRecord(error)['details']);
  const isWrongKey = details.some(({ reason }) => reason === 'API_KEY_INVALID');
  return Object.assign(new Error(maskSecrets(message, [apiKey])), {
    status,
    code: isWrongKey ? 'API_KEY_INVALID' : textField(error, 'status'),
    errorClass: status === 429 && isShortWait(details) ? 'RATE_LIMIT' : undefined,
    retryAfterMs: retryDelayIn(details),
  });
}

const SHORT_WAIT_MS = 120_000;

/**
 * Returns whether a limit ends in a moment. The API mentions billing whenever it limits the request
 * rate. That must not look like an account without credit, which stops automatic runs until the
 * engineer acts. A used-up daily quota does count as such, even though the API suggests a short wait
 * there too.
 */
function isShortWait(details: readonly UnknownRecord[]): boolean {
  const quotas = details.flatMap(({ violations }) => recordsOf(violations));
  if (quotas.some((quota) => /PerDay/i.test(textField(quota, 'quotaId') ?? ''))) return false;
  const waitMs = retryDelayIn(details);
  return waitMs !== undefined && waitMs <= SHORT_WAIT_MS;
}

function retryDelayIn(details: readonly UnknownRecord[]): number | undefined {
  const delay = details.map((detail) => textField(detail, 'retryDelay')).find(Boolean);
  return delay === undefined ? undefined : readDuration(delay);
}

/** The key is blocked, or its project may not use the API. */
const KEY_REFUSALS: readonly unknown[] = ['PERMISSION_DENIED', 'UNAUTHENTICATED'];

/** Adds the class to the failure, and the words for that class before its message. */
export function normaliseGoogleError(failure: unknown): Error {
  return normaliseApiError(failure, judge);
}

function judge(status: number, code: unknown, text: string): ApiVerdict {
  if (code === 'API_KEY_INVALID') return ['401 invalid api key: ', 'AUTH'];
  // The API has no separate code for used-up credit, only words.
  if (status === 429 || code === 'RESOURCE_EXHAUSTED') return ['429 rate limit exceeded: '];
  if (status === 404 || code === 'NOT_FOUND') return ['404 not_found unknown model: ', 'MODEL'];
  if (status === 503 || code === 'UNAVAILABLE') return ['529 overloaded: ', 'OVERLOADED'];
  if (status >= 500) {
    return [`${status} server error: `, status === 529 ? 'OVERLOADED' : 'SERVER'];
  }
  if (isServerTrouble(status)) return ['', 'SERVER'];
  if (KEY_REFUSALS.includes(code)) return ['', 'AUTH'];
  if (isRefusal(status)) return ['', 'BLOCKED'];
  // Returned in countries that the API doesn't serve, or only for a fee.
  if (code === 'FAILED_PRECONDITION' && /location/i.test(text)) return ['', 'BLOCKED'];
  if (status === 0 || code === 'FAILED_PRECONDITION') return [''];
  return ['', /\bapi key\b/i.test(text) ? 'AUTH' : 'ERROR'];
}
