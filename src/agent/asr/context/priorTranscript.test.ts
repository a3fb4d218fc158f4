/*
 * Checks how earlier lines are cut to a length and how unnamed speakers are labelled.
 */
import { expect, test } from 'vitest';

import { renderPriorTranscriptTail } from './priorTranscript.ts';

const LINES = [
  { speaker: 'Ana', text: 'one' },
  { speaker: 'C', text: ' ' },
  { speaker: ' Bo ', text: ' two three ' },
];

// "Ana: one" has 8 characters and "Bo: two three" 13, which makes 22 with the line break. At 21
// the older line goes, and at 11 not even the latest fits.
test.each([
  [22, 'Ana: one\nBo: two three'],
  [21, 'Bo: two three'],
  [11, ''],
])('keeps only whole lines within %i characters', (maxChars, expected) => {
  expect(renderPriorTranscriptTail(LINES, { maxChars })).toBe(expected);
});

test('two voices without a name don’t look like one person', () => {
  const lines = ['A', 'Other-1', ''].map((speaker) => ({ speaker, text: 'Yes.' }));
  expect(renderPriorTranscriptTail(lines)).toBe('Other: Yes.\nOther: Yes.\nOther: Yes.');
});
