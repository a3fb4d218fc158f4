import type { Responses } from 'openai/resources/responses/responses';

import { isApiError, normaliseApiError } from '../apiErrors.ts';

/** For the local server too, which speaks the same API. */
export function normaliseOpenAIError(failure: unknown): Error {
  const normalised = normaliseApiError(failure, classWords);
  const isRateLimit = isApiError(failure) && failure.code === 'rate_limit_exceeded';
  return isRateLimit ? new Error(withoutPaymentHint(normalised.message)) : normalised;
}

/**
 * A rate limit ends by itself, but its text goes on to advise a payment method: read as missing
 * credit, it would stop automatic runs until the engineer acts.
 */
function withoutPaymentHint(message: string): string {
  const sentences = message.split(/(?<=[.:] )/);
  return sentences.filter((sentence) => !/billing|payment/i.test(sentence)).join('');
}

function classWords(status: number, code: unknown): string {
  if (status === 401 || code === 'invalid_api_key') return '401 invalid api key: ';
  if (status === 429) {
    return code === 'insufficient_quota'
      ? 'insufficient quota credit: '
      : '429 rate limit exceeded too many requests: ';
  }
  if (status === 404 || code === 'model_not_found') return '404 not_found unknown model: ';
  if (status === 529 || code === 'overloaded') return '529 overloaded: ';
  return status >= 500 ? `${status} server error overloaded: ` : '';
}

/** Whether a request that the flex tier refused is worth one more try at the standard tier. */
export function isFlexRetriableError(failure: unknown): boolean {
  if (!isApiError(failure)) return false;
  if (failure.status === 429) return failure.code !== 'insufficient_quota';
  return failure.status === 400 && /service_tier|flex/i.test(failure.message);
}

/** A response can fail with a good HTTP status. */
export function requireGoodEnd({ status, error }: Responses.Response): void {
  if (status !== 'failed') return;
  const { message, code } = error ?? {};
  throw Object.assign(new Error(message || 'The response failed.'), { code });
}
