/*
 * Checks how stored cards are read back into a list, including replacements and malformed fields.
 */
import { expect, test } from 'vitest';

import { readCards } from './meetingCard.ts';

/**
 * The id doubles as the title, so the expected titles show which cards remain.
 */
const stored = (id: string, more: object = {}) => ({
  card: { id, title: id, type: 'context', sections: [], ...more },
  detail: null,
  createdAt: '2026-06-01T10:00:00.000Z',
});
const titles = (...cards: ReturnType<typeof stored>[]) =>
  readCards(cards).map(({ title }) => title);

test('a card that replaces another takes its place, even if that one is gone', () => {
  const update = stored('new', { supersedes: 'a' });
  expect(titles(stored('a'), stored('b'), update)).toEqual(['new', 'b']);
  expect(titles(stored('b'), update)).toEqual(['b', 'new']);
  const again = stored('newest', { supersedes: 'new' });
  // Replacements chain: a gives way to new at index 0, b follows, then newest takes index 0.
  expect(titles(stored('a'), update, stored('b'), again)).toEqual(['newest', 'b']);
});

test('a card from another version is read as far as possible', () => {
  // The null section and the number are dropped, and the unknown type becomes context. Without
  // atMs, createdAt gives the time.
  const odd = { sections: [null, { items: ['kept', 4] }], diagrams: 'none', type: 'phone' };
  expect(readCards([stored('a', { ...odd, title: undefined })])).toMatchObject([
    {
      title: 'A card',
      atMs: Date.UTC(2026, 5, 1, 10),
      content: { type: 'context', sections: [{ items: ['kept'] }] },
    },
  ]);
  // The question outranks the stored title.
  expect(readCards([stored('a', { directedQuestion: 'Why?' })])).toMatchObject([
    { title: 'Why?', reason: 'question' },
  ]);
});
