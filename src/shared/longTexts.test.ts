/*
 * Compares toJson with JSON.stringify, for strings that take the placeholder path and strings that
 * don't.
 */
import { expect, test } from 'vitest';

import { toJson } from './longTexts.ts';

/**
 * 160,000 plain characters, above the limit of 100,000.
 */
const AUDIO = 'UklG+/=='.repeat(20_000);

test.each([
  ['short strings', { text: 'a — "b"' }],
  [
    'long strings between short ones',
    { name: 'Zoë', sound: AUDIO, list: [AUDIO, '“😀”', `${AUDIO}A`] },
  ],
  ['a long string that JSON escapes', { sound: AUDIO, text: `${AUDIO}"}` }],
  ['a long string that isn’t ASCII', `${AUDIO}é`],
])('preserves %s', (_name, value) => {
  expect(toJson(value, '\n').toString()).toBe(`${JSON.stringify(value)}\n`);
});

test('contains no half characters, which strict services refuse', () => {
  // The second string only spells out an escape, so it must stay as it is.
  expect(toJson(['half \ud83d', 'code \\ud83d'])).toBe('["half \\ufffd","code \\\\ud83d"]');
});
