/*
 * Checks the exact prompt that a conversation is turned into, line breaks included. The rows cover
 * the edges: blank messages disappear before the question is chosen, and a lone question gets no
 * heading.
 */
import { expect, test } from 'vitest';

import { flattenHistory, type HistoryMessage } from './history.ts';

const user = (text: string): HistoryMessage => ({ role: 'user', text });
const assistant = (text: string): HistoryMessage => ({ role: 'assistant', text });

// In the last row the blank user message is dropped, so the assistant's "answer" moves up to be
// the question and leaves the history.
test.each([
  ['nothing said', [user(' '), assistant('\n')], ''],
  ['a single question is returned unchanged', [user(' what now? ')], 'what now?'],
  [
    'a blank answer is left out',
    [user('first'), assistant('   '), user('second')],
    'Earlier in this conversation:\n\nUser: first\n\n---\n\nCurrent question:\nsecond',
  ],
  [
    'the last message that says something is the question, whoever said it',
    [user('first'), assistant('answer'), user('')],
    'Earlier in this conversation:\n\nUser: first\n\n---\n\nCurrent question:\nanswer',
  ],
])('%s', (_name, messages, prompt) => {
  expect(flattenHistory(messages)).toBe(prompt);
});
