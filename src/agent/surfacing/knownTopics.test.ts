/*
 * Checks which part of a verdict `newTopicIn` lets through: all of it, the topic without its
 * question, or nothing. The first table is about questions that were asked before, and the second
 * about a topic that shares a window with an answered question. The second also replays each
 * verdict with the topic added to the known ones, as the next window would. The last test keeps
 * two subjects from one sentence apart.
 */
import { expect, test } from 'vitest';

import type { SurfacedRef } from '../../data/prompts/surfacedRefs.ts';
import { newTopicIn } from './knownTopics.ts';
import type { SurfacingTopic } from './surfacingTopic.ts';

/**
 * Generic enough to be asked again about something else, so the number of times it is asked
 * matters.
 */
const THINK = 'Mira, what do you think?';
const SHARD = 'Should we shard the ledger?';
/** A question that has its card. */
const answered = (directedQuestion: string, topic = 'The ledger'): SurfacedRef => ({
  title: 'Ledger growth',
  topic,
  triggerPhrase: directedQuestion,
  directedQuestion,
});

// Each row holds the question, the window, the one known entry and what should be left. In the row
// with two askers, the question occurs twice but has one card, and 2 > 1 makes it new. In the row
// after it, the engineer's own line isn't counted, so 1 > 1 fails.
test.each<[string, string, string, SurfacedRef, 'all' | 'nothing']>([
  [
    'a card about a topic doesn’t answer the question, even with the same title',
    SHARD,
    `Priya: ${SHARD}`,
    { cardId: 'srf_1', title: SHARD, topic: SHARD, triggerPhrase: SHARD },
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
    'what is known includes the sentence before the question',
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
])('%s', (_name, directedQuestion, talk, known, left) => {
  // The trigger is the question itself, so once the question counts as answered, no separate topic
  // remains. That is why these rows end in all or nothing.
  const verdict = { topic: 'Growth', triggerPhrase: directedQuestion, directedQuestion };
  expect(newTopicIn(verdict, talk, [known])).toEqual(left === 'all' ? verdict : undefined);
});

const OWN = 'Mira, can you own the rollout plan?';
const DECIDE = 'Kafka or RabbitMQ, we have to decide today.';
/**
 * Shares no telling word with the question about the rollout plan, so that question's card can't
 * cover it.
 */
const QUEUE: SurfacingTopic = { topic: 'Kafka or RabbitMQ', triggerPhrase: DECIDE };

// Both rows about the ledger share the word "ledger" with the answered question. What decides is
// the line: "It grows" is said in the same line as the question and counts as covered, while the
// vacuum comes up in another speaker's line and stays.
test.each<[string, SurfacingTopic, string, SurfacedRef, 'topic' | 'nothing']>([
  ['after it', QUEUE, `Priya: ${OWN} ${DECIDE}`, answered(OWN, 'Rollout plan'), 'topic'],
  ['before it', QUEUE, `Priya: ${DECIDE} ${OWN}`, answered(OWN, 'Rollout plan'), 'topic'],
  [
    'quoted together with it',
    { ...QUEUE, triggerPhrase: `${OWN} ${DECIDE}` },
    `Priya: ${OWN} ${DECIDE}`,
    answered(OWN, 'Rollout plan'),
    'topic',
  ],
  [
    'found together with it',
    QUEUE,
    `Priya: ${OWN} ${DECIDE}`,
    { ...QUEUE, cardId: 'srf_1', title: 'Rollout plan', directedQuestion: OWN },
    'topic',
  ],
  [
    'what the question is about',
    { topic: 'Growth of the ledger', triggerPhrase: 'It grows' },
    `Priya: It grows. ${THINK}`,
    answered(THINK),
    'nothing',
  ],
  [
    'the same subject, raised by somebody else',
    { topic: 'Vacuum of the ledger', triggerPhrase: 'The vacuum takes hours' },
    `Priya: It grows. ${THINK}\nTomas: The vacuum takes hours.`,
    answered(THINK),
    'topic',
  ],
])('a topic next to an answered question: %s', (_name, topic, talk, question, left) => {
  const { directedQuestion } = question;
  // The verdict repeats the answered question, which must be gone from the result even where the
  // topic stays.
  const found = newTopicIn({ ...topic, directedQuestion: directedQuestion! }, talk, [question]);
  expect(found).toEqual(left === 'topic' ? topic : undefined);
  // Whatever became of it, the next window doesn't bring it up again.
  const known = [question, { title: 'Message broker', ...topic }];
  // The topic is now known by its own trigger phrase, even though its title, "Message broker", is
  // different.
  expect(newTopicIn({ ...topic, directedQuestion: directedQuestion! }, talk, known)).toBe(
    undefined,
  );
  // The same must hold when the model leaves the question out, because no known question is then
  // matched and only the topic's own entry can stop it.
  expect(newTopicIn(topic, talk, known)).toBe(undefined);
});

test('one sentence can raise two topics', () => {
  // Has the trigger phrase of the known topic but none of its longer words. An equal phrase alone
  // isn't enough: the subject must match too.
  const other = { topic: 'Rollout on Monday', triggerPhrase: DECIDE };
  expect(newTopicIn(other, `Priya: ${DECIDE}`, [{ title: 'Broker', ...QUEUE }])).toEqual(other);
});
