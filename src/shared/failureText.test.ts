import { expect, test } from 'vitest';

import { maskedError } from './failureText.ts';

test('an error without a key stays the same object', () => {
  const error = new Error('socket hang up', { cause: new Error('ECONNRESET') });
  expect(maskedError(error, ['secret-key'])).toBe(error);
  const refused = new Error('invalid x-api-key');
  expect(maskedError(refused, ['x'])).toBe(refused);
});

test('a key is gone from message, stack and cause', () => {
  const cause = new Error('bad header "secret\\nkey-part"');
  const masked = maskedError(new Error('Connection error.', { cause }), ['secret\nkey-part']);
  expect(masked.message).toBe('Connection error.');
  expect((masked.cause as Error).message).toBe('bad header "***"');
  expect(`${masked.stack}${(masked.cause as Error).stack}`).not.toContain('key-part');
});

test('a thrown text becomes an error', () => {
  expect(maskedError('refused sk-abcdefghijkl').message).toBe('refused ***');
});

test('a failure of megabytes is told by its beginning, and no part of a key stays at the cut', () => {
  const key = 'known-key-of-a-vendor';
  const long = `500 ${'x'.repeat(1985)}${key}${'x'.repeat(2_000_000)}`;
  expect(maskedError(new Error(long), [key]).message).toBe(`500 ${'x'.repeat(1985)}***xxxxxxxx`);
});
