/*
 * Builds the archive in two rounds over the meetings: first their transcripts, then their analyses
 * and cards in a single transaction. All text comes from one random generator, so an additional
 * draw anywhere changes the words of everything after it.
 */
import { saveMeetingAnalysis } from '../../src/data/memory/analysisStore.ts';
import { saveCard } from '../../src/data/memory/cardStore.ts';
import { openDatabase } from '../../src/data/memory/database.ts';
import { createLocalStore } from '../../src/data/memory/localStore.ts';
import { createTranscriptStore } from '../../src/data/memory/transcriptStore.ts';
import { asMeetingId } from '../../src/shared/ids.ts';
import { seededRandom, WORDS } from '../memory/partition.ts';

const MEETINGS = 1_000;
const UTTERANCES_EACH = 500;
const CARDS_EACH = 10;
export const USER = 'u';

/** Fills a memory file with 1,000 analysed meetings, 10,000 cards and 500,000 utterances. */
export async function fillArchive(path: string): Promise<void> {
  const db = openDatabase(path);
  const random = seededRandom();
  // Raising the length of the list to a random power makes early words frequent and late ones
  // rare, as in real language. With 10,000 words, a draw of 0.5 gives 100 and so index 99: half of
  // all draws would fall on the first hundred words.
  const words = (count: number) =>
    Array.from({ length: count }, () => WORDS[Math.floor(WORDS.length ** random()) - 1]).join(' ');
  const times = <Item>(count: number, make: () => Item) => Array.from({ length: count }, make);

  const transcripts = createTranscriptStore(db);
  for (let meeting = 0; meeting < MEETINGS; meeting += 1) {
    // Meetings start eight hours apart, three a day. Their 500 utterances, six seconds apart, take
    // 50 minutes, so no two meetings overlap.
    const start = Date.UTC(2025, 0, 1) + meeting * 8 * 3_600_000;
    const utterances = Array.from({ length: UTTERANCES_EACH }, (_, n) => ({
      text: words(16),
      speaker: `Colleague ${n % 5}`,
      timestamp: new Date(start + n * 6_000).toISOString(),
      isFinal: true,
    }));
    await transcripts.append(asMeetingId(`meeting-${meeting}`), utterances);
  }

  const store = createLocalStore(db);
  // Without a common transaction, each of the 11,000 saves could cost a commit of its own.
  db.exec('BEGIN');
  for (let meeting = 0; meeting < MEETINGS; meeting += 1) {
    const meetingId = asMeetingId(`meeting-${meeting}`);
    await saveMeetingAnalysis(store, USER, meetingId, {
      summary: words(80),
      shortSummary: words(12),
      decisions: times(6, () => ({ decision: words(12), context: words(20) })),
      actions: times(6, () => ({ action: words(12), owner: 'Colleague 1', context: words(20) })),
      topics: times(5, () => ({ name: words(3), summary: words(20) })),
      openQuestions: times(2, () => ({ text: words(12) })),
      nextSteps: [],
    });
    for (let n = 0; n < CARDS_EACH; n += 1) {
      const sections = times(2, () => ({ heading: words(3), items: times(3, () => words(15)) }));
      const card = { id: `card-${meeting}-${n}`, title: words(6), sections };
      await saveCard(db, { userId: USER, meetingId, card });
    }
  }
  db.exec('COMMIT');
  db.close();
}
