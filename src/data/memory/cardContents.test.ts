/*
 * Checks how a card's contents are read from stored data of any shape, turned into pieces of text,
 * and judged to say something or nothing.
 */
import { expect, test } from 'vitest';

import type { CardContents } from './card.ts';
import { contentPieces, hasContents, readContents } from './cardContents.ts';

/**
 * `Required` makes the compiler demand an entry here for each optional kind that is added to
 * `CardContents`.
 */
const EVERY_KIND: Required<CardContents> = {
  sections: [{ heading: 'Why', items: ['Twice'], source: 'jira' }, { items: [] }],
  diagrams: [{ label: 'Flow', content: 'a -> b' }, { content: 'c' }],
  sideBySideDiagrams: { left: { content: 'queue' }, right: { label: 'Table', content: 'rows' } },
};

test('each kind of content is read back as it was stored', () => {
  expect(readContents({ title: 'Retries', ...EVERY_KIND })).toEqual(EVERY_KIND);
});

test('damaged parts are left out, and the rest is kept', () => {
  const damaged = {
    sections: [null, { heading: 3, items: ['kept', 4], source: 'web' }, 'text'],
    diagrams: [{ label: 'Nothing drawn' }, 7],
    sideBySideDiagrams: { left: { content: 'alone' } },
  };
  // `toStrictEqual` also fails for members that are present but undefined, so the dropped heading,
  // source and diagrams have to be absent.
  expect(readContents(damaged)).toStrictEqual({ sections: [{ items: ['kept'] }] });
  for (const none of [undefined, 'text', [damaged], { sections: 'none', diagrams: {} }]) {
    expect(readContents(none)).toStrictEqual({ sections: [] });
  }
});

test('a text lists the kinds of content in the order of its form', () => {
  // The order of the members in this form decides, not that of the card, where the sections come
  // first.
  const pieces = contentPieces(EVERY_KIND, {
    sideBySideDiagrams: ({ left, right }) => [left.content, right.content],
    diagrams: (diagrams) => diagrams.map(({ content }) => content),
    sections: (sections) => sections.flatMap(({ items }) => items),
  });
  expect(pieces).toEqual(['queue', 'rows', 'a -> b', 'c', 'Twice']);
});

// One point with words is enough, even beside a blank one. Headings, labels and bare marks such as
// `-` or `** **` don't count.
test.each<[string, object, boolean]>([
  ['a point', { sections: [{ heading: 'Why', items: [] }, { items: [' ', 'Twice'] }] }, true],
  ['a diagram', { sections: [], diagrams: [{ content: 'a -> b' }] }, true],
  ['only headings', { sections: [{ heading: 'Why', items: [] }] }, false],
  ['blank points', { sections: [{ heading: 'Why', items: ['', ' ', '-', '** **'] }] }, false],
  ['a blank diagram', { sections: [], diagrams: [{ label: 'Flow', content: '\n' }] }, false],
])('a card with %s says something, or not', (_name, card, says) => {
  expect(hasContents(readContents(card))).toBe(says);
});
