/*
 * Pins which words in a message lead to which class, and which near misses stay `ERROR`.
 */
import { expect, test } from 'vitest';

import { classifyLlmError } from './llmErrors.ts';

// Some messages fit several classes, and the first in CLASSES wins: `insufficient_quota: 401
// Unauthorized` also fits `AUTH`. The words for `MODEL` must be in order and on one line.
test.each([
  ['CREDITS', 'Your credit balance is too low to access the API'],
  ['CREDITS', 'insufficient_quota: 401 Unauthorized, see the billing page'],
  ['CREDITS', 'insufficient quota credit: You exceeded it'],
  ['AUTH', '401 UNAUTHORIZED: invalid x-api-key'],
  [
    'AUTH',
    'Cannot convert argument to a ByteString because the character at index 4 has a value of 8203',
  ],
  ['ERROR', '401 from the server'],
  ['RATE_LIMIT', 'you are rate-limited'],
  ['RATE_LIMIT', 'HTTP 429'],
  ['ERROR', 'code 4290'],
  ['MODEL', 'the model gpt-x does not exist'],
  ['ERROR', 'the model is fine\nnot so the file that was found'],
  ['ERROR', 'not found is the model'],
  ['OVERLOADED', '529 from the server'],
  ['TIMEOUT', 'Gather timed out after 180000ms (hard deadline)'],
  ['TIMEOUT', 'This operation was aborted'],
  ['ERROR', 'Network timeout'],
  ['ERROR', '403 <!DOCTYPE html><p>Unauthorized by Example Firewall</p> Billing: 555'],
  ['ERROR', ''],
])('classifies as %s: %s', (code, message) => {
  // A plain Error has no `errorClass`, so the words decide, as for a bare string.
  expect(classifyLlmError(new Error(message))).toBe(code);
  expect(classifyLlmError(message)).toBe(code);
});

test('a thrown value without any text form', () => {
  // Without a prototype there is no `toString`, so a plain `String()` would throw.
  expect(classifyLlmError(Object.create(null))).toBe('ERROR');
});
