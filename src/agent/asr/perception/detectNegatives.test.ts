/*
 * Checks the reason given for a window in which nothing was detected, and the event that is made
 * from it.
 */
import { expect, test } from 'vitest';

import { buildDetectNegativeEvent, classifyDetectNegative } from './detectNegatives.ts';

const titles = ['Ship with the Redis cache?', '!!'];

// A topic matches a title despite differences in case, spacing and punctuation, whether it is a
// part of the title or contains it. The echo flag makes a difference here only for the blank
// topic: Kafka retention is below_confidence in spite of it. The topic "?!" and the title "!!"
// contain no words, and must not count as a match.
test.each([
  { topic: undefined, echo: false, reason: 'true_negative' },
  { topic: '  ', echo: true, reason: 'echo_or_already_surfaced' },
  { topic: 'redis  CACHE', echo: false, reason: 'echo_or_already_surfaced' },
  { topic: 'so, ship with the Redis cache', echo: false, reason: 'echo_or_already_surfaced' },
  { topic: 'Kafka retention', echo: true, reason: 'below_confidence' },
  { topic: '?!', echo: false, reason: 'below_confidence' },
])('"$topic" with echo $echo: $reason', ({ topic, echo, reason }) => {
  const verdict = {
    detected: false,
    affectsUser: false,
    ...(topic === undefined ? {} : { topic }),
  };
  expect(
    classifyDetectNegative(verdict, { alreadySurfacedTitles: titles, echoSuppressed: echo }),
  ).toBe(reason);
});

test('the event says that there was a topic, but never which', () => {
  const verdict = {
    detected: false,
    affectsUser: true,
    topic: 'Kafka',
    materiality: 'low',
  } as const;
  // toStrictEqual also fails on a property that is present but undefined, so the event must leave
  // out whatever it has no value for.
  expect(buildDetectNegativeEvent(verdict, undefined, 'run-1')).toStrictEqual({
    kind: 'detect_negative',
    reason: 'below_confidence',
    runId: 'run-1',
    topicConsidered: true,
    affectsUser: true,
    materiality: 'low',
  });
  expect(
    buildDetectNegativeEvent({ detected: false, affectsUser: false, topic: ' ' }, {}, ''),
  ).toStrictEqual({ kind: 'detect_negative', reason: 'true_negative' });
});
