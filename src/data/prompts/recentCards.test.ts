/*
 * Checks which cards renderRecentCards keeps under its default limits, and how it shortens a
 * single long one.
 */
import { expect, test } from 'vitest';

import { renderRecentCards } from './recentCards.ts';

const card = (title: string, length: number) => ({ title, content: 'x'.repeat(length) });

test('keeps the newest cards, skips invalid ones and drops the oldest until the rest fit', () => {
  // Without the empty d, the last three are b, c and e. Each takes 706 characters with its
  // heading: three make 2120, two make 1413.
  const cards = [card('a', 9), card('b', 700), card('c', 700), card('d', 0), card('e', 700)];
  const headings = renderRecentCards(cards).filter((line) => line.startsWith('#'));
  expect(headings).toEqual(['### c', '### e']);
});

test('cuts the newest card instead of dropping it', () => {
  const lines = renderRecentCards([{ cardId: 'srf_1', ...card('long', 3000) }]);
  expect(lines[0]).toBe('### [srf_1] long');
  // The heading takes 16 characters and the line break one, which leaves 1483 for the content.
  expect(lines.join('\n')).toHaveLength(1500);
});
