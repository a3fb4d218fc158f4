import type { PreparedAnswer } from '../models/answers.ts';
import { DASHBOARD_URL } from './dashboard.ts';

/** How the model reads the sample people's business tool: it filters the table, and answers. */
export const browseAnswers: PreparedAnswer = ({ tools, toolResults, userTexts }) => {
  if (!tools.includes('computer_use')) return undefined;
  const last = toolResults.at(-1) ?? '';
  if (userTexts.length > 0) {
    const url = `${DASHBOARD_URL}?region=North&search=21`;
    return { calls: [{ name: 'navigate', args: { url } }], usage: { input: 1_500, output: 40 } };
  }
  const text = last.includes('"error"')
    ? 'ANSWER: I could not open the order desk.\nSOURCE: none\nCONFIDENCE: low'
    : 'ANSWER: 12 of 5,206 orders in the north were sent twice, 21–27 December.\nSOURCE: Order desk, Orders, region North\nCONFIDENCE: high, read from the table';
  return { text, usage: { input: 2_500, output: 60 } };
};
