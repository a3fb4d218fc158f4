/*
 * Checks the generous comparison of two labels, and the lookup that turns a truncated or misread
 * label into one full roster entry. After a table for each, the two are combined: labels are
 * replaced by their entries before a second comparison.
 */
import { expect, test } from 'vitest';

import { namesMatch } from './namesMatch.ts';
import { namesMatchOnRoster, resolveRosterName } from './rosterNames.ts';

test.each([
  ['Dora Quill', ' dora  quill ', true],
  ['Dora', 'Dora Quill', true],
  ['Dora Quill', 'Dora Vance', true],
  ['Mika Vance', 'Rob Vance', true],
  ['Bellamy', 'Annabellamy Ross', true],
  ['Quil', 'Quillfeather', true],
  ['Bel', 'Annabel', false],
  ['Dora Quill', 'Mika Vance', false],
  ['', ' ', false],
])('%j and %j name the same person: %s', (one, other, expected) => {
  expect(namesMatch(one, other)).toBe(expected);
  expect(namesMatch(other, one)).toBe(expected);
});

// "Marlan" shares five letters with both "Harlan" and "Marlon", so each scores 10/12 and the tie
// gives null. "Harlen" scores 10/12 against 8/12, which is a clear enough lead.
test.each([
  ['Quillfea', ['Dora Quillfeather', 'Mika Vance'], 'Dora Quillfeather'],
  ['Quilfeather', ['Dora Quillfeather', 'Mika Vance'], 'Dora Quillfeather'],
  ['Volanda R.', ['Yolanda Reyes', 'Mika Vance'], 'Yolanda Reyes'],
  ['Narlan', ['Harlan Pike', 'Mika Vance'], 'Harlan Pike'],
  ['Harlen', ['Harlan Pike', 'Marlon Pike'], 'Harlan Pike'],
  ['Marlan', ['Harlan Pike', 'Marlon Pike'], null],
  ['Dora', ['Dora Quill', 'Dorabella Finch'], null],
  ['Vanse', ['Mika Vance', 'Rob Vanstone'], null],
  ['Dora Quill', ['Dora Quill', 'Dora Quill'], null],
  ['Jo', ['Jo Park'], 'Jo Park'],
  ['Jos', ['Jose Reyes'], null],
  ['José', ['Jose Alvarez'], 'Jose Alvarez'],
  ['Дора 42', ['Dora Quill'], null],
  ['Dora', [], null],
])('the label %s on the roster %j stands for %s', (text, roster, expected) => {
  expect(resolveRosterName(text, roster)).toBe(expected);
});

test('the roster can only add matches', () => {
  const roster = ['Annabella Quill', 'Mika Vance', 'Dora Reyes'];
  expect(namesMatchOnRoster('Bella', 'Annabel…')).toBe(false);
  // "Annabel…" resolves to "Annabella Quill", which contains "bella". "Bella" itself scores only
  // 10/14, below 0.8, and stays as it is.
  expect(namesMatchOnRoster('Bella', 'Annabel…', roster)).toBe(true);
  expect(namesMatchOnRoster('Mika', 'Annabel…', roster)).toBe(false);
  expect(namesMatchOnRoster('Dora Q.', 'Dora Reyes', ['Dorian Q', 'Dora Reyes'])).toBe(true);
});

// Uncut, the label would mean 10,000 words compared with as many in each entry. CPU time is
// measured, in microseconds, so waiting for a busy machine doesn't count.
test('a label in which a model repeats itself endlessly costs no time', () => {
  const label = 'ab '.repeat(10_000);
  const start = process.cpuUsage();
  resolveRosterName(label, [`${label}c`, label.replaceAll('b', 'c')]);
  expect(process.cpuUsage(start).user).toBeLessThan(1_000_000);
});
