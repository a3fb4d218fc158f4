import { expect, test } from 'vitest';

import type { SurfacedRef } from '../../data/prompts/surfacedRefs.ts';
import { withoutAnswered } from './answeredQuestions.ts';

const THINK = 'Mira, what do you think?';
const SHARD = 'Should we shard the ledger?';
const answered = (title: string): SurfacedRef => ({ title, isQuestion: true });

/** What remains of a verdict that contains both the question and a topic. */
test.each<[string, string, string, SurfacedRef, 'all' | 'nothing']>([
  [
    'a card about a topic doesn’t answer the question, even with the same title',
    SHARD,
    `Priya: ${SHARD}`,
    { cardId: 'srf_1', title: SHARD },
    'all',
  ],
  [
    'the question has its card, despite different punctuation',
    SHARD,
    `Priya: ${SHARD}`,
    answered('should we shard the ledger ?'),
    'nothing',
  ],
  [
    'the card’s title includes the sentence before the question',
    SHARD,
    `Priya: It grows. ${SHARD}`,
    answered(`It grows. ${SHARD}`),
    'nothing',
  ],
  [
    'the same words are a new question',
    THINK,
    `Priya: Queue or topic? ${THINK}\nTomas: Monday or Tuesday? ${THINK}`,
    answered(THINK),
    'all',
  ],
  [
    'the engineer repeats the question, and answers it',
    THINK,
    `Priya: ${THINK}\nMira (engineer): ${THINK} A queue.`,
    answered(THINK),
    'nothing',
  ],
])('%s', (_name, directedQuestion, talk, surfaced, left) => {
  const verdict = { topic: 'The ledger', triggerPhrase: directedQuestion, directedQuestion };
  const found = withoutAnswered(verdict, talk, [surfaced]);
  expect(found).toEqual(left === 'all' ? verdict : undefined);
});

test('a new topic is kept if the question next to it already has its card', () => {
  const talk = `Priya: It grows. ${THINK}\nTomas: The vacuum takes hours.`;
  const verdict = { topic: 'Vacuum', triggerPhrase: 'The vacuum takes hours' };
  const found = withoutAnswered({ ...verdict, directedQuestion: THINK }, talk, [answered(THINK)]);
  expect(found).toEqual(verdict);
  // The words before the question are about the same thing.
  const same = { topic: 'Growth', triggerPhrase: 'It grows', directedQuestion: THINK };
  expect(withoutAnswered(same, talk, [answered(THINK)])).toBeUndefined();
});
