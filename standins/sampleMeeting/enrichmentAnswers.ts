import type { MeetingAnalysis } from '../../src/memory/meetingAnalysis.ts';
import type { PreparedAnswer } from '../models/answers.ts';
import { TOPIC_LINE } from './script.ts';

/** What a model makes of the sample meeting once it is over. */
const ANALYSIS: MeetingAnalysis = {
  summary:
    'Last night the retry worker sent forty orders to the warehouse twice, and eleven boxes were packed that nobody had ordered. Each order gets an idempotency key in the retry worker’s new table instead of a longer retry delay. The column goes out with Tuesday’s release.',
  shortSummary: 'Orders get an idempotency key; the retry delay stays as it is.',
  decisions: [
    {
      decision: 'Give each order an idempotency key and leave the retry delay as it is',
      context: 'A longer delay would make every real outage worse for the shops.',
      participants: ['Henrik Dahl', 'Callum Reid', 'Mira Solberg'],
      affectsUser: true,
    },
    {
      decision: 'The unique column ships with Tuesday’s release',
      context: '',
      participants: ['Henrik Dahl', 'Mira Solberg'],
      affectsUser: true,
    },
  ],
  actions: [
    {
      action: 'Count the duplicates in the new table, then add the unique constraint',
      owner: 'Mira Solberg',
      deadline: 'Thursday',
      context: 'The clean-up may take until then.',
      affectsUser: true,
    },
  ],
  topics: [
    {
      name: 'Orders sent twice',
      summary: 'The retry worker tries again before the first attempt has timed out.',
    },
  ],
  openQuestions: [{ text: 'How many duplicates are in the new table already?', affectsUser: true }],
  nextSteps: [{ text: 'Release the column on Tuesday', affectsUser: true }],
};

const ENTRIES = [
  {
    section: 'decisions',
    content: 'Orders carry an idempotency key; the retry delay is not raised.',
    reason: 'A longer delay would make every real outage worse for the shops.',
    supersedes: '',
  },
  {
    section: 'activeWork',
    content: 'Mira moves the retry worker off the shared database and adds the unique column.',
    reason: 'It goes out with Tuesday’s release; the clean-up may take until Thursday.',
    supersedes: '',
  },
];

/** The analysis of the sample meeting, and what the project memory should keep of it. */
export const enrichmentAnswers: PreparedAnswer = ({ schema, userTexts }) => {
  const fields = Object.keys(schema?.['properties'] ?? {});
  const prompt = userTexts.join('\n');
  if (fields.includes('decisions') && prompt.includes(TOPIC_LINE.text.slice(0, 30))) {
    return { text: JSON.stringify(ANALYSIS), usage: { input: 1800, output: 420 } };
  }
  if (fields.includes('entries') && prompt.includes(ANALYSIS.summary)) {
    return { text: JSON.stringify({ entries: ENTRIES }), usage: { input: 900, output: 160 } };
  }
  return undefined;
};
