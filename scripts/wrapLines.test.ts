/*
 * Checks the line breaks at a narrow width, with an overlong word and with no width.
 */
import { expect, test } from 'vitest';

import { wrapLines } from './wrapLines.ts';

test('a long line continues below its text, and no word is lost', () => {
  const text = ['0:39  You: Yes, I think so.', '', '      - Longer delay: no new code', 'word'];
  // `0:39  ` takes 6 of the 20 columns. `You: Yes, I` makes it 17, and ` think` would make it 23.
  expect(wrapLines(text.join('\n'), 20).split('\n')).toEqual([
    '0:39  You: Yes, I',
    '      think so.',
    '',
    '      - Longer',
    '        delay: no',
    '        new code',
    'word',
  ]);
  expect(wrapLines('a-word-that-is-too-long b', 5)).toBe('a-word-that-is-too-long\nb');
  expect(wrapLines('a terminal without a width', 0)).toBe('a terminal without a width');
});
