import type { Responses } from 'openai/resources/responses/responses';

import { withClass } from '../../../shared/llmErrors.ts';
import {
  type ApiVerdict,
  foreignAnswer,
  isApiError,
  isRefusal,
  isServerTrouble,
  normaliseApiError,
} from '../apiErrors.ts';

/** Also used for the local server, which has the same API. */
export function normaliseOpenAIError(failure: unknown): Error {
  const error = normaliseApiError(failure, judge);
  // It says which part of the request it won't accept.
  const isAboutFile = isApiError(failure) && 'param' in failure && failure.param === 'file';
  return isAboutFile ? withClass(error, 'REFUSED') : error;
}

const OUT_OF_CREDIT: readonly unknown[] = [
  'insufficient_quota',
  'billing_not_active',
  'billing_hard_limit_reached',
];

function judge(status: number, code: unknown): ApiVerdict {
  const isOutOfCredit = OUT_OF_CREDIT.includes(code);
  const isForeign = code == null || code === 'unsupported_country_region_territory';
  if (isRefusal(status) && isForeign) return ['', 'BLOCKED'];
  if (status === 401 || code === 'invalid_api_key') return ['401 invalid api key: ', 'AUTH'];
  if (status === 429) {
    return code === 'insufficient_quota'
      ? ['insufficient quota credit: ', 'CREDITS']
      : ['429 rate limit exceeded too many requests: ', isOutOfCredit ? 'CREDITS' : 'RATE_LIMIT'];
  }
  if (status === 404 || code === 'model_not_found') {
    return ['404 not_found unknown model: ', 'MODEL'];
  }
  if (status === 529 || code === 'overloaded') return ['529 overloaded: ', 'OVERLOADED'];
  if (status >= 500) return [`${status} server error overloaded: `, 'OVERLOADED'];
  if (isServerTrouble(status)) return ['', 'SERVER'];
  if (isOutOfCredit || status === 402) return ['', 'CREDITS'];
  // These two also occur with a successful status.
  if (code === 'rate_limit_exceeded') return ['', 'RATE_LIMIT'];
  if (code === 'server_error') return ['', 'SERVER'];
  // A missing permission and much else: only the message distinguishes them.
  return ['', status === 0 || status === 403 ? undefined : 'ERROR'];
}

/** Returns whether it makes sense to send a request that the flex tier refused to the standard tier. */
export function isFlexRetriableError(failure: unknown): boolean {
  if (!isApiError(failure)) return false;
  if (failure.status === 429) return failure.code !== 'insufficient_quota';
  return failure.status === 400 && /service_tier|flex/i.test(failure.message);
}

/**
 * Throws if the response reports a failure, or isn't the vendor's. Both are possible even with a
 * successful HTTP status.
 */
export function requireGoodEnd({ status, error, output }: Responses.Response): void {
  if (status !== 'failed') {
    if (!output) throw foreignAnswer();
    return;
  }
  const { message, code } = error ?? {};
  throw Object.assign(new Error(message || 'The response failed.'), { code });
}
