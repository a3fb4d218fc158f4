/*
 * Pins the rules by which calendar entries, addresses, remembered names and tile labels become
 * names on a roster. Tables feed the single-text functions directly. The last two tests run the
 * functions that merge several lists, where texts that fail `isPersonName` are dropped before
 * duplicates are removed.
 */
import { expect, test } from 'vitest';

import { nameFromEmail, normalizeAttendeeName } from './calendarNames.ts';
import { isPersonName } from './personName.ts';
import { resolveAsrNames } from './resolveAsrNames.ts';
import { accumulateTileNames, countTileLabels, tileRosterSeedEnabled } from './tileNames.ts';

// Length is measured after trimming: the padded entry has 64 characters, but the 60 that remain
// are exactly the limit.
test.each([
  'Anne-Marie O’Brien',
  "Sean O'Neil",
  'Ludwig van Berg',
  'John F. Kennedy',
  'ANNA',
  'Żaneta',
  'محمد علي',
  'प्रिया शर्मा',
  '田中太郎',
  'マーティン・ブラウン',
  '김민수',
  'สมชาย ใจดี',
  `  ${'A'.repeat(60)}  `,
])('%s is a name', (text) => {
  expect(isPersonName(text)).toBe(true);
});

// "John F." fails only on its final full stop, since the same dot inside "John F. Kennedy" is
// accepted. "van Berg" fails because a particle can't come first, and the six capitalised words
// exceed the limit of five.
test.each([
  '',
  'van Berg',
  'John F.',
  'Other-1',
  'Berg, Anna',
  'Anna Maria Luisa Rosa Clara Berg',
  'A'.repeat(61),
  'We should ship it',
  'हमें इसे आज भेजना चाहिए',
  'それは今週中に出荷すべきだと思います',
  '它今天就要发布。',
  'anna@example.com',
  'R&D Team',
])('%s is not a name', (text) => {
  expect(isPersonName(text)).toBe(false);
});

test.each([
  ['Berg,   Anna', 'Anna Berg'],
  ['Berg, Anna, PhD', 'Berg, Anna, PhD'],
  [', Anna', ', Anna'],
  ['anna.berg@example.com', ''],
  ['Berg, anna@example.com', 'Berg, anna@example.com'],
  ['  Anna \t Berg ', 'Anna Berg'],
])('the attendee "%s" is called "%s"', (text, name) => {
  expect(normalizeAttendeeName(text)).toBe(name);
});

test.each([
  ['Anna.Berg@example.com', 'Anna Berg'],
  ['Anna_Berg@example.com', 'Anna Berg'],
  ['Anna-Berg@example.com', 'Anna Berg'],
  ['AnnaBerg@example.com', 'Anna Berg'],
  ['anna.berg@example.com', ''],
  ['Anna.Berg2@example.com', ''],
  ['Anna Berg', 'Anna Berg'],
  ['no-reply', ''],
])('the organiser "%s" is called "%s"', (text, name) => {
  expect(nameFromEmail(text)).toBe(name);
});

test('names come from every source that responds, without duplicates', async () => {
  const names = await resolveAsrNames({
    projectMemoryNames: () => ['Anna Berg', 'the cache is stale'],
    attendeeNames: () => Promise.resolve([' ANNA BERG', 'Tom Reed ']),
  });
  // The first spelling wins, so " ANNA BERG" adds nothing to "Anna Berg". The lower-case sentence
  // is dropped by `isPersonName`.
  expect(names).toEqual(['Anna Berg', 'Tom Reed']);
  expect(
    await resolveAsrNames({
      projectMemoryNames: () => {
        throw new Error('closed');
      },
      attendeeNames: () => Promise.resolve(['Tom Reed']),
    }),
  ).toEqual(['Tom Reed']);
});

test('the roster of video tiles accepts only complete names', () => {
  const labels = ['ANNA BERG', 'Tom Re…', 'Tom R...', 'TR', 'Tom Reed'];
  expect(accumulateTileNames(['Anna Berg'], labels)).toEqual(['Anna Berg', 'Tom Reed']);
  // The count ignores the roster: "ANNA BERG" is usable here although it added no entry above.
  expect(countTileLabels(labels)).toEqual({ labels: 5, usable: 2 });
  expect(countTileLabels(undefined)).toEqual({ labels: 0, usable: 0 });
  expect(tileRosterSeedEnabled({ KELVO_TILE_ROSTER_SEED: 'true' })).toBe(false);
});
