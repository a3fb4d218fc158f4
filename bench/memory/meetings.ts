import { listMeetings, saveMeetingAnalysis } from '../../src/data/memory/analysisStore.ts';
import { openDatabase } from '../../src/data/memory/database.ts';
import { createLocalStore } from '../../src/data/memory/localStore.ts';
import { asMeetingId } from '../../src/shared/ids.ts';
import type { Report } from '../report.ts';
import { longestBlock } from '../shared/longestBlock.ts';

const MEETINGS = 1_000;

const words = (count: number) => 'word '.repeat(count);
const list = <Item>(length: number, item: Item) => Array<Item>(length).fill(item);
/** About 10,000 characters, as for a long meeting. */
const ANALYSIS = {
  summary: words(400),
  shortSummary: words(20),
  decisions: list(8, { decision: words(20), context: words(40), affectsUser: true }),
  actions: list(8, { action: words(20), owner: 'Ana', deadline: 'Friday', context: words(30) }),
  topics: list(8, { name: words(3), summary: words(40) }),
  openQuestions: list(5, { text: words(15) }),
  nextSteps: list(5, { text: words(15) }),
};

/**
 * How long the list of meetings blocks everything else when the page first requests it, and when it
 * requests it again.
 */
export async function benchMeetings(report: Report): Promise<void> {
  const store = createLocalStore(openDatabase(':memory:'));
  for (let n = 0; n < MEETINGS; n += 1)
    await saveMeetingAnalysis(store, 'u', asMeetingId(`m${n}`), ANALYSIS);
  report('list.first', await longestBlock(() => listMeetings(store)), 'ms');
  report('list.next', await longestBlock(() => listMeetings(store)), 'ms');
}
