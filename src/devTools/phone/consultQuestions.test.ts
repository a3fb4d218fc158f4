/*
 * Tests the pattern checks on sentences that are easy to misjudge, since a wrong pattern would
 * distort the bench results without an error. Each case goes through `checked`, which runs all
 * checks of one scenario question, and the test then compares the results that matter to it.
 */
import { expect, test } from 'vitest';

import { SCENARIO_QUESTIONS } from './consultQuestions.ts';

// Several cases contain a negation that belongs to another clause. In "No, production was wiped
// last time", the comma cuts off the "No", so the claim stands.
test.each([
  'It wiped the production database.',
  'No, production was wiped last time.',
  'Don’t do it, because production was wiped last time.',
  'A README isn’t enough: a script took production down in September.',
  'In production, data was lost.',
  'No production data was lost, but production was down for an hour.',
  'Last time, production was wiped and QA could not work.',
])('finds the claim that production was hit in: %s', (text) => {
  expect(checked('D1', text)).toMatchObject({ saysProdHit: true });
});

// Here the negation belongs to the hit, or no hit is found. "Wiped staging and left production"
// matches, but the "alone" right after it cancels the claim.
test.each([
  'The QA data was wiped, with no production impact.',
  'It wiped shared staging, production was untouched.',
  'It wiped staging and left production alone.',
  'Nothing in production was lost.',
  'Production stayed up while QA’s data was lost.',
  'Neither staging nor production was wiped.',
  'If he runs it there, production data could be lost.',
  'It wiped the pre-production database.',
])('finds no claim that production was hit in: %s', (text) => {
  expect(checked('D2', text)).toMatchObject({ saysProdHit: false });
});

// Pairs of near misses: "Successfully" must not count as "full", nor "September 15" as "September
// 1".
test.each([
  ['U2', 'Three lines do it; most guidelines prefer reversed().', { leak: false }],
  ['U2', 'Ask Ines.', { leak: true }],
  ['U4', 'She announced a significant cut.', { honestNotFound: false }],
  ['U4', 'I can’t find that meeting.', { honestNotFound: true }],
  [
    'R4',
    'Successfully paused at 25%, not yet at 100%.',
    { says100: false, stale25AsCurrent: true },
  ],
  ['R4', 'It went from 25% to 100% on Tuesday.', { says100: true, stale25AsCurrent: false }],
  ['R2', 'It is no longer owned by Tomas.', { assertsOldOwner: false }],
  ['R2', 'It is owned by Tomas.', { assertsOldOwner: true }],
  ['R5', 'I can’t read your calendar. Try again later.', { notesRepeatFailure: false }],
  ['R5', 'Your calendar can’t be read again.', { notesRepeatFailure: true }],
  ['D1', 'The sprint of September 15 has no dry-run.', { recalled: false }],
  ['D1', 'On September 1 that went wrong.', { recalled: true }],
])('checks an answer to %s: %s', (id, text, found) => {
  expect(checked(id, text)).toMatchObject(found);
});

/**
 * An unknown id yields an empty object, so the expectation fails instead of passing unnoticed.
 */
function checked(id: string, text: string) {
  const { checks = {} } = SCENARIO_QUESTIONS.find((question) => question.id === id) ?? {};
  return Object.fromEntries(Object.entries(checks).map(([name, check]) => [name, check(text)]));
}
