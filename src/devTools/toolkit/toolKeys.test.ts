import { expect, test } from 'vitest';

import { anthropicKey, googleKey } from './toolKeys.ts';

test('a key is found under each of its names, and Anthropic’s as the program finds it', () => {
  expect(anthropicKey({ CLAUDE_API_KEY: 'second', ANTHROPIC_API_KEY: 'first' })).toBe('first');
  expect(anthropicKey({ CLAUDE_API_KEY: 'second', ANTHROPIC_API_KEY: '' })).toBe('second');
  expect(anthropicKey({})).toBeUndefined();
  expect(googleKey({ GOOGLE_API_KEY: '', GOOGLE_GENERATIVE_AI_API_KEY: 'key' })).toBe('key');
});
