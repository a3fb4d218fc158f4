/*
 * Checks that spellings differing only in case, punctuation or truncation dots find the same
 * person.
 */
import { expect, test } from 'vitest';

import { createPeopleTable } from './peopleTable.ts';

test('a person is recognised by any spelling in the table, and by no other', () => {
  const table = createPeopleTable({
    'Dora Quill': ['Dora Quill', 'Dora Qui…'],
    'Mika V': ['mika'],
  });
  expect(
    table.peopleIn(['dora  quill', 'Dora Qui...', 'DORA-QUI', 'Mika', 'Dora', 'Dora', '…']),
  ).toEqual(['Dora Quill', 'Mika V']);
  // "Dora" alone is no listed spelling and is counted twice; "…" normalises to nothing and isn't
  // counted.
  expect([...table.unmapped]).toEqual([['dora', 2]]);
  expect(() => createPeopleTable({ 'Dora Quill': ['Dora'], 'Dora Lind': ['dora…'] })).toThrow(
    '⛔ AMBIGUOUS VARIANT "dora…" → Dora Quill vs Dora Lind',
  );
});
