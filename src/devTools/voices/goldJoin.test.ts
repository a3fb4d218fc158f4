/*
 * Checks when a labelled speaker covers enough of a span to name it. Spans are in milliseconds but
 * the labelled segments in seconds.
 */
import { expect, test } from 'vitest';

import { goldNameOf, wholeSpan } from './goldJoin.ts';

const said = (speaker: string, start: number, end: number) => ({ speaker, start, end });

// Both limits must hold: 1200 of 2000 ms is exactly 60% and passes, 700 of 1000 ms has the share
// but not the 800 ms, and 1100 of 2000 ms is only 55%.
test.each([
  ['enough of the span', 2000, [said('Dora', 0, 1.2)], 'Dora'],
  ['too little in total', 1000, [said('Dora', 0, 0.7)], undefined],
  ['too little of the span', 2000, [said('Dora', 0, 1.1)], undefined],
  ['in two parts, under two spellings', 2000, [said('D', 0, 0.6), said('Dora', 1, 1.6)], 'Dora'],
  [
    'the first of two people who speak for the same length of time',
    2000,
    [said('Mika', 0, 2), said('Dora', 0, 2)],
    'Mika',
  ],
  ['nobody', 2000, [], undefined],
  ['an empty span', 0, [said('Dora', 0, 2)], undefined],
])('%s', (_name, b, gold, name) => {
  // Maps two spellings to one person, so two stretches of 600 ms add up to 1200.
  const nameOf = (label: string) => (label === 'D' ? 'Dora' : label);
  expect(goldNameOf(gold, wholeSpan({ a: 0, b }), nameOf)).toBe(name);
});
