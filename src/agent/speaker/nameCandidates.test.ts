/*
 * Pins down when a name on file and a name from the meeting count as one person. The two tables
 * are counterparts: names in the first merge into one entry, names in the second stay apart. The
 * remaining tests cover ambiguity, spelling and labels that aren't names.
 */
import { expect, it } from 'vitest';

import { nameCandidates } from './nameCandidates.ts';

/**
 * Writes an entry on file as "Dora=Dora Quill" if it is shown under a fuller name than the one
 * stored, and puts attendees and heard names into one list.
 */
const offered = (known: string[], attendees: string[], heard: string[] = []) => {
  const groups = nameCandidates(known, attendees, heard);
  return {
    known: groups.known.map(({ value, label }) => (value === label ? value : `${value}=${label}`)),
    others: [...groups.attendees, ...groups.heard].map(({ value }) => value),
  };
};

it.each([
  ['Dora', 'Dora Quill'],
  ['Dora Q', 'Dora Quill'],
  ['Dora Quill', 'Dora Anne Quill'],
  ['Quill Dora', 'Dora Anne Quill'],
  ['Дора', 'Дора Квилл'],
])('"%s" on file and "%s" are the same person', (short, long) => {
  expect(offered([short], [long])).toEqual({ known: [`${short}=${long}`], others: [] });
  // The reverse case: a fuller name on file absorbs the shorter one and keeps its own label.
  expect(offered([long], [], [short])).toEqual({ known: [long], others: [] });
});

// A shared surname, or a name that merely begins like another, isn't enough.
it.each([
  ['Dora Quill', 'Dora Vanderberg'],
  ['Rob Vance', 'Mika Vance'],
  ['Peter Vance', 'Peter Petersen'],
  ['Erik Eriksson', 'Erik Dahl'],
  ['Eva', 'Evan Stone'],
  ['Leo', 'Leon'],
  ['Jo', 'John Park'],
  ['Samira Khan', 'Sam'],
  ['Erik', 'Mika Eriksson'],
  ['Paul', 'Paula'],
  ['Eva Stone', 'Evan Stone'],
  ['Berg Martin', 'Berg Martina'],
  ['Bella', 'Annabella Quill'],
  ['Anne Quill', 'Dora Anne Quill'],
  ['M. Berg', 'Mika Berg'],
])('"%s" on file and "%s" are different people', (known, other) => {
  expect(offered([known], [other])).toEqual({ known: [known], others: [other] });
});

// "Dora" would fit both, so choosing either could give one colleague the other's voice.
it('a short name on file stands for neither of two colleagues', () => {
  expect(offered(['Dora'], ['Dora Quill', 'Dora Vanderberg'])).toEqual({
    known: ['Dora'],
    others: ['Dora Quill', 'Dora Vanderberg'],
  });
});

// "Erik Eriksson" already has an entry, which leaves "Erik Dahl" as the only candidate for "Erik".
it('a name that is on file exactly doesn’t continue a shorter one', () => {
  expect(offered(['Erik', 'Erik Eriksson'], ['Erik Eriksson', 'Erik Dahl'])).toEqual({
    known: ['Erik=Erik Dahl', 'Erik Eriksson'],
    others: [],
  });
});

it('names on file that differ only in capitals stay separate', () => {
  expect(offered(['Dora', 'DORA'], ['Dora'])).toEqual({ known: ['Dora', 'DORA'], others: [] });
});

// Capitals and outer spaces don't make a new name. The first spelling wins, also across the two
// lists, so "MIKA VANCE" isn't offered again as heard.
it('each new name is offered once, and labels that aren’t names never are', () => {
  const { attendees, heard } = nameCandidates(
    [],
    [' Mika Vance ', 'Other-1', '', 'the weekly sync', 'mika Vance'],
    ['Other 2', 'Speaker', 'Unknown', 'A', 'MIKA VANCE', 'Rob Stone'],
  );
  expect(attendees).toEqual([{ value: 'Mika Vance', label: 'Mika Vance', continues: false }]);
  expect(heard.map(({ value }) => value)).toEqual(['Rob Stone']);
});
