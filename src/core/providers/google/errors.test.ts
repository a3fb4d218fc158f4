/*
 * Checks how API errors get their class and the prefix of their message, using hand-made errors
 * and no server. Both are tested together because the class may depend on the status, the code or
 * the words.
 */
import { expect, test } from 'vitest';

import { classifyLlmError } from '../../../shared/llmErrors.ts';
import { normaliseGoogleError } from './errors.ts';

const apiError = (fields: { status?: number; code?: string }, message: string) =>
  Object.assign(new Error(message), fields);

// Several rows set a status against a code to pin which one wins: an invalid key beats a 404, and
// an exhausted resource beats a 503. An empty prefix means that the message stays as the API wrote
// it.
test.each([
  [{ status: 400, code: 'API_KEY_INVALID' }, 'API key not valid.', '401 invalid api key: ', 'AUTH'],
  [{ status: 404, code: 'API_KEY_INVALID' }, 'no', '401 invalid api key: ', 'AUTH'],
  [{ status: 429 }, '', '429 rate limit exceeded: ', 'RATE_LIMIT'],
  [{ status: 503, code: 'RESOURCE_EXHAUSTED' }, 'x', '429 rate limit exceeded: ', 'RATE_LIMIT'],
  [{ code: 'NOT_FOUND' }, 'models/x', '404 not_found unknown model: ', 'MODEL'],
  [{ status: 503, code: 'UNAVAILABLE' }, 'busy', '529 overloaded: ', 'OVERLOADED'],
  [{ status: 500, code: 'INTERNAL' }, 'oops', '500 server error: ', 'ERROR'],
  [{ status: 529 }, 'busy', '529 server error: ', 'OVERLOADED'],
  [{ status: 400, code: 'INVALID_ARGUMENT' }, 'Invalid API key', '', 'AUTH'],
  // What a request or a server mentions doesn't decide its class.
  [{ status: 400, code: 'INVALID_ARGUMENT' }, 'Bad schema: find_payment', '', 'ERROR'],
  [{ status: 500 }, 'billing, 429', '500 server error: ', 'ERROR'],
  [{ status: 400, code: 'FAILED_PRECONDITION' }, 'Please enable billing', '', 'CREDITS'],
  [{ status: 429 }, 'See your billing', '429 rate limit exceeded: ', 'CREDITS'],
])('classifies an API error %o with the message %j', (fields, message, prefix, code) => {
  const normalised = normaliseGoogleError(apiError(fields, message));
  expect(normalised.message).toBe(prefix + message);
  expect(classifyLlmError(normalised)).toBe(code);
  // A second pass must return the same object, or the prefix would be added twice to an error that
  // passes through two layers.
  expect(normaliseGoogleError(normalised)).toBe(normalised);
});

// A network failure keeps its identity and its cause.
test('other errors are returned unchanged, and anything else becomes an error', () => {
  const failed = new TypeError('fetch failed', { cause: new Error('ECONNRESET') });
  expect(normaliseGoogleError(failed)).toBe(failed);
  expect(normaliseGoogleError('just text').message).toBe('just text');
});
