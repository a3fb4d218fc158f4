/*
 * Pins the random generator to its exact output and follows a small set of votes through
 * nameByVotes, from the choice of a group to the verdict and the survival rate.
 */
import { expect, test } from 'vitest';

import { nameByVotes, poorGenerator } from './voiceVotes.ts';

test('the generator still has the flaw that the recorded figures depend on', () => {
  // Multiplying by the divisor recovers the generator's whole-number state, so a change in its
  // rounding shows up.
  const draw = poorGenerator(20260822);
  expect([draw(), draw()].map((value) => Math.round(value * 0x7fffffff))).toEqual([
    1_531_533_912, 1_876_064_000,
  ]);
});

test('a group gets the name that most of its lines have', () => {
  const group = (id: number, seconds: number, a: number, b: number) => ({
    id,
    seconds,
    spans: [{ a, b }],
  });
  const vote = (a: number, speaker: string, k = 0) => ({ a, b: a + 1000, speaker, k });
  // The vote for Nobody is dropped because it has no canonical name, and the one at 90 s because
  // it overlaps no group. The third gold segment covers 799 ms and the fourth 800 ms, which is
  // just enough for a verdict.
  const judges = {
    voters: [
      vote(0, 'Dora'),
      vote(1000, 'Mika', 1),
      vote(2000, 'Mika', 2),
      vote(10_500, 'Dora'),
      vote(10_600, 'Nobody'),
      vote(90_000, 'Dora'),
    ],
    gold: [
      { start: 0, end: 5, speaker: 'Dora' },
      { start: 10, end: 15, speaker: 'Dora' },
      { start: 20, end: 20.799, speaker: 'Dora' },
      { start: 30, end: 30.8, speaker: 'Dora' },
    ],
    canon: (label = '') => (label === 'Nobody' ? undefined : label),
    nameOf: (label: string) => label,
  };
  const groups = [
    group(0, 30, 0, 5000),
    group(1, 21.4, 10_000, 15_000),
    group(2, 1, 20_000, 21_000),
    group(3, 2, 30_000, 31_000),
  ];
  const rows = nameByVotes(groups, judges);
  // Rows are ordered by seconds, so group 3 comes before group 2.
  expect(rows.map(({ id, verdict, dist }) => [id, verdict, dist])).toEqual([
    [0, 'WRONG', 'Mika:2 Dora:1'],
    [1, 'CORRECT', 'Dora:1'],
    [3, 'NO_VOTES', ''],
    [2, 'UNSCORABLE_no_gold', ''],
  ]);
  // Group 1 has a correct name, but 21.4 seconds are too few for enrolment, so its survival isn't
  // computed.
  expect(rows.map(({ pSurvive }) => pSurvive !== null)).toEqual([true, false, false, false]);
  // Only right if Dora's one window was drawn most often, which is in 7 of 27 cases and in some of the
  // ties.
  expect(rows[0]?.pSurvive).toBeGreaterThan(0.2);
  expect(rows[0]?.pSurvive).toBeLessThan(0.5);
  // The same seed must scramble the votes in the same way.
  expect(nameByVotes(groups, judges, 1)).toEqual(nameByVotes(groups, judges, 1));
});
