import { expect, test } from 'vitest';

import { renderPriorTranscriptTail } from './priorTranscript.ts';

const LINES = [
  { speaker: 'A', text: 'one' },
  { speaker: 'C', text: ' ' },
  { speaker: ' B ', text: ' two three ' },
];

test.each([
  [19, 'A: one\nB: two three'],
  [18, 'B: two three'],
  [11, ''],
])('keeps only whole lines within %i characters', (maxChars, expected) => {
  expect(renderPriorTranscriptTail(LINES, { maxChars })).toBe(expected);
});
