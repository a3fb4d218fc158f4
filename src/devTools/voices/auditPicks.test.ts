/*
 * Checks the order in which two audits pick samples to listen to, using small made-up inputs.
 */
import { expect, test } from 'vitest';

import { pickFromEachMeeting } from './enrolmentAudit.ts';
import { pickWithheld } from './hedgeAudit.ts';

test('clips are taken from each meeting in turn, longest first', () => {
  const pool = ['a1', 'a3', 'b1', 'a2', 'c9', 'c4'].map((name) => {
    return { meeting: name.slice(0, 1), seconds: Number(name.slice(1)) };
  });
  const pick = (count: number) =>
    pickFromEachMeeting(pool, count).map(({ meeting, seconds }) => `${meeting}${seconds}`);
  expect(pick(4)).toEqual(['a3', 'b1', 'c9', 'a2']);
  // Asking for more than there are returns all six: meeting b runs out after one round, and a1 is
  // left for the third.
  expect(pick(99)).toEqual(['a3', 'b1', 'c9', 'a2', 'c4', 'a1']);
  expect(pick(0)).toEqual([]);
});

test('right names that were withheld come first, and each span only once', () => {
  const line = (k: number, rep: number, verdict: 'correct' | 'wrong' | 'unscorable', b: number) => {
    return { k, rep, verdict, a: 0, b, claim: '', said: '', cos: 1 };
  };
  const lines = [
    line(1, 1, 'wrong', 9),
    line(2, 1, 'unscorable', 5),
    line(3, 1, 'unscorable', 7),
    line(4, 1, 'correct', 1),
    line(3, 2, 'unscorable', 7),
  ];
  // The wrong name comes last although its span is the longest. Of the two lines with k 3, only
  // the first repetition stays.
  expect(pickWithheld(lines).map(({ k, rep }) => [k, rep])).toEqual([
    [4, 1],
    [3, 1],
    [2, 1],
    [1, 1],
  ]);
});
