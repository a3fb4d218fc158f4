/*
 * Checks the search for words from both sides: which texts a query finds, and which stretch of a
 * text is shown for it. Queries go through `lookFor`, and the first test matches them against a
 * `vocabulary`, as the search through meetings does.
 */
import { expect, test } from 'vitest';

import { lookFor, vocabulary } from './words.ts';

test('words are found in other forms and by their first letters, and no other words are', () => {
  const isFound = (typed: string, text: string) => lookFor(typed).areIn(vocabulary([text]));
  for (const [typed, text] of [
    ['retries', 'Retry it.'],
    ['retry', 'It retried five times.'],
    ['planned', 'The plan'],
    ['note', 'as noted'],
    ['caching', 'two caches'],
    ['wareh', 'The Warehouse'],
    ['ORDER warehouse', 'The warehouse has the order'],
    ['Ursula Gomez', 'Úrsula Gómez'],
    ['cafe\u0301', 'the café'],
    ['request_id', 'the id of a request'],
    ['can’t', 'It can’t tell.'],
  ] as const) {
    // The typed word is on both sides so that a failure names its case.
    expect([typed, isFound(typed, text)]).toEqual([typed, true]);
  }
  // "not" isn't a form of "note", a match starts where a word starts, and every typed word has to
  // occur.
  for (const [typed, text] of [
    ['note', 'It is not there.'],
    ['house', 'The warehouse'],
    ['order warehouse', 'The warehouse'],
    ['string', 'a strong one'],
  ] as const) {
    expect([typed, isFound(typed, text)]).toEqual([typed, false]);
  }
});

test('the line with most of the words is found, and shown from just before them', () => {
  const wanted = lookFor('order twice');
  const lines = ['Good morning.', 'One order.', 'The worker sent forty orders twice.', 'Twice?'];
  expect(wanted.fullest(lines)).toBe(2);
  // "orders" is at 22, so the cut is after the first space from 22 - 14 = 8 on.
  expect(wanted.from(lines[2]!)).toBe('…sent forty orders twice.');
  expect(wanted.from(lines[1]!)).toBe('One order.');
  // The next space comes after the match, so the text starts at the match itself.
  expect(wanted.from('See jira.example/browse/order-17 today')).toBe('…order-17 today');
});

// A separate "t" would match "Two", and an "O" would match "Order", at the very beginning.
test('a letter that an apostrophe splits off a word is not looked for', () => {
  for (const [typed, text, shown] of [
    ['don’t', 'Two things that we really don’t know', '…we really don’t know'],
    ["O'Brien", 'Order of parts for Mister O’Brien', '…for Mister O’Brien'],
  ] as const) {
    expect(lookFor(typed).from(text)).toBe(shown);
  }
});
