/*
 * Chooses between two answers by the fields that the request's schema asks for: a rating of one
 * topic, or a list of moments. Both use the same topic texts, so a moment listed here is rated 2
 * once its description appears in a rating prompt. A schema with neither field gets undefined.
 */
import type { PreparedAnswer } from '../models/answers.ts';
import { QUESTION_LINE, type ScriptLine, TOPIC_LINE } from './script.ts';
import { ASKED, TOPIC } from './verdicts.ts';

/**
 * The question line, spoken from 31.8 to 38.9 s, becomes a moment from 31800 to 58900 ms.
 */
const moment = ({ from, to }: ScriptLine, description: string, importance: string) => ({
  onsetTsMs: from * 1000,
  // It may still be discussed while the others answer.
  endTsMs: (to + 20) * 1000,
  description,
  whyActionable: 'The engineer moves the retry worker and its idempotency key this week.',
  importance,
  affectsUser: true,
});

/** What a strong model answers the developers' tools about the recorded sample meeting. */
export const replayAnswers: PreparedAnswer = ({ schema, userTexts }) => {
  const fields = Object.keys(schema?.['properties'] ?? {});
  const prompt = userTexts.join('\n');
  if (fields.includes('worthSurfacing')) {
    const isReal = [TOPIC.topic, ASKED.topic].some((topic) => prompt.includes(topic));
    const rated = isReal ? 2 : 0;
    const rationale = isReal ? 'A live decision that the engineer is part of.' : 'Nobody said so.';
    return { text: JSON.stringify({ worthSurfacing: rated, topicAccuracy: rated, rationale }) };
  }
  if (!fields.includes('moments')) return undefined;
  const moments = [
    moment(TOPIC_LINE, TOPIC.topic, 'medium'),
    moment(QUESTION_LINE, ASKED.topic, 'high'),
  ];
  return { text: JSON.stringify({ moments: prompt.includes('retry') ? moments : [] }) };
};
