import type { PreparedAnswer } from '../models/answers.ts';
import { MIRA, TOMAS } from '../services/people.ts';
import { WRITE_UPS } from './writeUps.ts';

/**
 * The analyses of the sample meeting and of those before it, and what the project memory should keep.
 */
export const enrichmentAnswers: PreparedAnswer = ({ schema, userTexts }) => {
  const fields = Object.keys(schema?.['properties'] ?? {});
  const prompt = userTexts.join('\n');
  if (fields.includes('decisions')) {
    const heard = WRITE_UPS.find(({ quote }) => prompt.includes(quote));
    if (!heard) return undefined;
    const [, engineer = MIRA.name] =
      /The signed-in user attending this meeting is: (.+)/.exec(prompt) ?? [];
    const analysis = JSON.stringify(heard.analysis);
    const text =
      engineer === TOMAS.name
        ? analysis.replaceAll('"affectsUser":true', '"affectsUser":false')
        : analysis.replaceAll(MIRA.name, engineer);
    return { text, usage: { input: 1800, output: 420 } };
  }
  const writtenUp = WRITE_UPS.find(({ analysis }) => prompt.includes(analysis.summary));
  if (!fields.includes('entries') || !writtenUp) return undefined;
  const text = JSON.stringify({ entries: writtenUp.entries });
  return { text, usage: { input: 900, output: 160 } };
};
