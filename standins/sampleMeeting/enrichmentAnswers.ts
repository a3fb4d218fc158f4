/*
 * Answers two kinds of request, told apart by the fields of the schema: `decisions` asks for the
 * analysis of a meeting, `entries` for what to remember of it. The first finds its write-up by a
 * quote from the transcript, the second by the summary that the analysis gave. Other schemas get
 * undefined.
 */
import type { MeetingAnalysis } from '../../src/data/memory/meetingAnalysis.ts';
import type { PreparedAnswer } from '../models/answers.ts';
import { CONNECT, NO_MODEL } from '../models/preparedAnswers.ts';
import { MIRA, TOMAS } from '../services/people.ts';
import { WRITE_UPS } from './writeUps.ts';

/** Of any other meeting. */
const UNKNOWN: MeetingAnalysis = {
  summary: `${NO_MODEL} ${CONNECT}`,
  shortSummary: NO_MODEL,
  decisions: [],
  actions: [],
  topics: [],
  openQuestions: [],
  nextSteps: [],
};

/**
 * The analyses of the sample meeting and of those before it, and what the project memory should keep.
 */
export const enrichmentAnswers: PreparedAnswer = ({ schema, userTexts }) => {
  const fields = Object.keys(schema?.['properties'] ?? {});
  const prompt = userTexts.join('\n');
  if (fields.includes('decisions')) {
    const heard = WRITE_UPS.find(({ quote }) => prompt.includes(quote));
    if (!heard) return { text: JSON.stringify(UNKNOWN) };
    const [, engineer = MIRA.name] =
      /The signed-in user attending this meeting is: (.+)/.exec(prompt) ?? [];
    const analysis = JSON.stringify({
      ...heard.analysis,
      topics: [...heard.analysis.topics, { name: 'No model key', summary: NO_MODEL }],
    });
    // Works on the serialized text, which reaches names at any depth. The search for
    // `"affectsUser":true` depends on `JSON.stringify` adding no spaces.
    const text =
      engineer === TOMAS.name
        ? analysis.replaceAll('"affectsUser":true', '"affectsUser":false')
        : analysis.replaceAll(MIRA.name, engineer);
    return { text, usage: { input: 1800, output: 420 } };
  }
  if (!fields.includes('entries')) return undefined;
  const writtenUp = WRITE_UPS.find(({ analysis }) => prompt.includes(analysis.summary));
  // A meeting without a write-up yields an empty list, which still fits the schema.
  const text = JSON.stringify({ entries: writtenUp?.entries ?? [] });
  return { text, usage: { input: 900, output: 160 } };
};
