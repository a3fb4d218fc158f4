/*
 * Checks that messagesOf shortens a long conversation from its beginning and still sends the
 * newest question whole.
 */
import { expect, test } from 'vitest';

import { type Exchange, messagesOf } from './conversation.ts';

test('a question is sent with the end of a long conversation, and even if it is too long itself', () => {
  const exchanges = Array.from({ length: 1000 }, (_, n): Exchange => {
    return { question: `Question ${n}`, lookups: [], answer: 'word '.repeat(200) };
  });
  const sent = messagesOf([...exchanges, { question: 'And today?', lookups: [] }]);
  expect(sent.slice(-3)).toEqual([
    { role: 'user', text: 'Question 999' },
    { role: 'assistant', text: exchanges.at(-1)?.answer },
    { role: 'user', text: 'And today?' },
  ]);
  expect(JSON.stringify(sent).length).toBeLessThan(70_000);

  // These 500,000 characters are far more than the 70,000 checked above, so the earlier exchanges
  // are all left out.
  const question = 'word '.repeat(100_000);
  expect(messagesOf([...exchanges, { question, lookups: [] }])).toEqual([
    { role: 'user', text: question },
  ]);
});
