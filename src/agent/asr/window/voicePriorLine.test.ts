/*
 * Checks which hint, if any, ends the log line for a window's voice counts.
 */
import { expect, test } from 'vitest';

import { voicePriorLine } from './voicePriorLine.ts';

const lineFor = (asked: number, isZarn: boolean[], wired = true): string => {
  // With no opinions at all, `asked` alone separates a cold start (1) from the warning about
  // unasked voices (0).
  const quiet = { opinions: 0, aboveGate: 0, hedged: 0, skippedNearEnd: 0, topCos: null };
  const counters = { wired, utterances: isZarn.length, asked, rosterSize: 3, ...quiet };
  return voicePriorLine(
    counters,
    isZarn.map((mine) => ({ isZarn: mine })),
  );
};

test.each([
  ['nobody is enrolled', lineFor(1, [false]), 'COLD START'],
  [
    'the far end speaks and its voices can’t be distinguished',
    lineFor(0, [true, false]),
    '⚠ asked=0',
  ],
  ['only the engineer speaks', lineFor(0, [true, true]), undefined],
  ['nobody speaks', lineFor(0, []), undefined],
  ['there is no prior', lineFor(0, [false], false), undefined],
])('hints at a fault only if there is one, when %s', (_when, line, hint) => {
  // Hints are appended after `topCos`, so anchoring the pattern to the end of the line proves that
  // none was added. A null `topCos` is printed as "-".
  if (hint) expect(line).toContain(hint);
  else expect(line).toMatch(/ roster=3 topCos=-$/);
});
