import { expect, test } from 'vitest';

import type { CardContents } from './card.ts';
import { contentPieces, readContents } from './cardContents.ts';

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
  expect(readContents(damaged)).toStrictEqual({ sections: [{ items: ['kept'] }] });
  for (const none of [undefined, 'text', [damaged], { sections: 'none', diagrams: {} }]) {
    expect(readContents(none)).toStrictEqual({ sections: [] });
  }
});

test('a text lists the kinds of content in the order of its form', () => {
  const pieces = contentPieces(EVERY_KIND, {
    sideBySideDiagrams: ({ left, right }) => [left.content, right.content],
    diagrams: (diagrams) => diagrams.map(({ content }) => content),
    sections: (sections) => sections.flatMap(({ items }) => items),
  });
  expect(pieces).toEqual(['queue', 'rows', 'a -> b', 'c', 'Twice']);
});
