/*
 * Plays the model's part in a browse of the order desk: a turn with user text gets a navigation to
 * last week's rows, and one without gets the answer, built from the same figures as the page.
 */
import type { PreparedAnswer } from '../models/answers.ts';
import { DASHBOARD_URL } from './dashboard.ts';
import { lastWeek } from './dashboardPages.ts';

/** How the model reads the sample people's business tool: it filters the table and answers. */
export const browseAnswers: PreparedAnswer = ({ tools, toolResults, userTexts }) => {
  if (!tools.includes('computer_use')) return undefined;
  const last = toolResults.at(-1) ?? '';
  const { name, orders, twice, regions } = lastWeek();
  if (userTexts.length > 0) {
    const url = `${DASHBOARD_URL}?search=${encodeURIComponent(name)}`;
    return { calls: [{ name: 'navigate', args: { url } }], usage: { input: 1_500, output: 40 } };
  }
  // For example "12 in the north, 4 in the south", the parts of the 16 orders sent twice.
  const each = regions.map((row) => `${row.twice} in the ${row.region.toLowerCase()}`);
  const text = last.includes('"error"')
    ? 'ANSWER: I could not open the order desk.\nSOURCE: none\nCONFIDENCE: low'
    : `ANSWER: ${twice} of ${orders.toLocaleString('en')} orders were sent twice, ${name}: ${each.join(', ')}.\nSOURCE: Order desk, Orders\nCONFIDENCE: high, read from the table`;
  return { text, usage: { input: 2_500, output: 60 } };
};
