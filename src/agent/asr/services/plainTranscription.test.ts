/*
 * Checks how buildAsrRequest appends names and terms to the instruction in the last part of a
 * request.
 */
import { expect, test } from 'vitest';

import { buildAsrRequest } from './plainTranscription.ts';

const textOf = (names?: string[], terms?: string[]): string => {
  const last = buildAsrRequest({ audioWavBase64: '', windowStartMs: 0, names, terms }).parts.at(-1);
  return last && 'text' in last ? last.text : '';
};

test('names and terms are separate blocks, without duplicates and with at most forty terms', () => {
  const bare = textOf();
  expect(textOf([], [' '])).toBe(bare);
  // Terms are trimmed before they are compared, and case counts, so 'kelvo' stays beside 'Kelvo'.
  // Names are passed on as they are.
  const [instruction, names, terms] = textOf(
    ['Dora', 'Li '],
    ['Kelvo', ' Kelvo ', 'kelvo', ''],
  ).split('\n\n');
  expect(instruction).toBe(bare);
  expect(names).toMatch(/: Dora, Li \.$/);
  expect(terms).toContain(': Kelvo, kelvo. ');
  // The terms count from 0, so term39 is the fortieth.
  const many = Array.from({ length: 45 }, (_, at) => `term${at}`);
  expect(textOf([], many)).toContain('term39. These');
});
