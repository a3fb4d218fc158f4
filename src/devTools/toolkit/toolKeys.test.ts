/*
 * Checks which key is found in small made-up environments, then scans the source of the commands
 * as text to hold those that import the keys to a rule.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { anthropicKey, googleKey } from './toolKeys.ts';

test('a key is found under each of its names, and Anthropic’s in the same way as in the program', () => {
  expect(anthropicKey({ CLAUDE_API_KEY: 'second', ANTHROPIC_API_KEY: 'first' })).toBe('first');
  // An empty variable counts as unset, so the second name is tried.
  expect(anthropicKey({ CLAUDE_API_KEY: 'second', ANTHROPIC_API_KEY: '' })).toBe('second');
  expect(anthropicKey({})).toBeUndefined();
  expect(googleKey({ GOOGLE_API_KEY: '', GOOGLE_GENERATIVE_AI_API_KEY: 'key' })).toBe('key');
});

test('no tool that uses a key, and so costs money, accepts an option without its value', () => {
  const folder = join(import.meta.dirname, '../commands');
  const users = readdirSync(folder)
    .map((file) => ({ file, code: readFileSync(join(folder, file), 'utf8') }))
    .filter(({ code }) => code.includes('/toolKeys.ts'));
  // Without this, a changed import path would leave the list empty and the check below would pass
  // on nothing.
  expect(users.length).toBeGreaterThan(10);
  const lax = users.filter(({ code }) => code.includes('mayLackValues'));
  expect(lax.map(({ file }) => file)).toEqual([]);
});
