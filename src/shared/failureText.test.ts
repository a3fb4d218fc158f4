import { expect, test } from 'vitest';

import { maskedError } from './failureText.ts';

test('an error without a key is returned unchanged', () => {
  const error = new Error('socket hang up', { cause: new Error('ECONNRESET') });
  expect(maskedError(error, ['secret-key'])).toBe(error);
  const refused = new Error('invalid x-api-key');
  expect(maskedError(refused, ['x'])).toBe(refused);
});

test('a key is removed from the message, the stack and the cause', () => {
  const cause = new Error('bad header "secret\\nkey-part"');
  const masked = maskedError(new Error('Connection error.', { cause }), ['secret\nkey-part']);
  expect(masked.message).toBe('Connection error.');
  expect((masked.cause as Error).message).toBe('bad header "***"');
  expect(`${masked.stack}${(masked.cause as Error).stack}`).not.toContain('key-part');
});

test('a thrown string becomes an error', () => {
  expect(maskedError('refused sk-abcdefghijkl').message).toBe('refused ***');
});

test('only the start of an error with megabytes of text is shown, and no part of a key remains where it is cut', () => {
  const key = 'known-key-of-a-vendor';
  const long = `500 ${'x'.repeat(1985)}${key}${'x'.repeat(2_000_000)}`;
  expect(maskedError(new Error(long), [key]).message).toBe(`500 ${'x'.repeat(1985)}***xxxxxxxx`);
});
