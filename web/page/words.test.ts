/*
 * Checks the search: how well a text matches, which line is chosen and where its shown part
 * begins. The ranks are taken from a `vocabulary`, because `rankIn` expects plain text, while
 * `fullest` and `from` get the lines as they were written.
 */
import { expect, test } from 'vitest';

import { lookFor, vocabulary } from './words.ts';

test('words are found by any part and in other forms; those that begin with it rank higher', () => {
  const rankOf = (typed: string, text: string) => lookFor(typed).rankIn(vocabulary([text]));
  // The weakest word decides: in “order house”, “order” alone would give 2, but “house” is only
  // inside “warehouse”, so the rank is 1.
  for (const [rank, typed, text] of [
    [2, 'retries', 'Retry it.'],
    [2, 'retry', 'It retried five times.'],
    [2, 'planned', 'The plan'],
    [2, 'note', 'as noted'],
    [2, 'caching', 'two caches'],
    [2, 'wareh', 'The Warehouse'],
    [2, 'ORDER warehouse', 'The warehouse has the order'],
    [2, 'Ursula Gomez', 'Úrsula Gómez'],
    [2, 'cafe\u0301', 'the café'],
    [2, 'Strasse', 'die Straße'],
    [2, 'Straße', 'Neue Strasse'],
    [2, 'request_id', 'the id of a request'],
    [2, 'can’t', "It can't tell."],
    [2, 'ordre', 'L’ordre est arrivé.'],
    [2, 'Priya’s', 'Priya: Yes.'],
    [2, 'テーブル', '注文テーブルの設計'],
    [2, 'api', 'このAPIサーバー'],
    [2, 'شكرا', 'شكرًا جزيلًا'],
    [2, 'شكرًا', 'شكرا جزيلا'],
    [1, 'Worker', 'the RetryWorker'],
    [1, 'order house', 'The warehouse has the order'],
    [1, '버를', '서버를 바꿉니다'],
    [0, 'order warehouse', 'The warehouse'],
    [0, 'note', 'It is not there.'],
    [0, 'string', 'a strong one'],
    [0, 'don’t', 'London'],
    [0, 'r', 'the worker'],
    // Without their accents, these two would be the same.
    [0, 'ホスト', 'ポスト'],
  ] as const) {
    // The words are compared along with the rank, so that a failure shows which row it was.
    expect([typed, text, rankOf(typed, text)]).toEqual([typed, text, rank]);
  }
});

test('the line with most of the words is found, and shown from just before them', () => {
  const wanted = lookFor('order twice');
  const lines = ['Good morning.', 'One order.', 'The worker sent forty orders twice.', 'Twice?'];
  expect(wanted.fullest(lines)).toBe(2);
  // “orders” is at 22. The first space from 8 on is at 10, so the text begins at 11.
  expect(wanted.from(lines[2]!)).toBe('…sent forty orders twice.');
  expect(wanted.from(lines[1]!)).toBe('One order.');
  // The next space from 10 on comes after the word at 24, so the text begins with the word itself.
  expect(wanted.from('See jira.example/browse/order-17 today')).toBe('…order-17 today');
  const house = lookFor('house');
  expect(house.fullest(['The warehouse', 'The house'])).toBe(1);
  expect(house.from('Two warehouses stand next to the house')).toBe('…next to the house');
});
