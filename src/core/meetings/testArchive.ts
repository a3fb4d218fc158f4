/*
 * Builds a meetings archive on an in-memory database and fills it through the same storage
 * functions that the program imports. The returned methods share one database, one user, a clock
 * and a card counter, while deps is what the code under test receives. Each call creates a
 * separate archive, so tests don't see each other's data.
 */
import { saveMeetingAnalysis } from '../../data/memory/analysisStore.ts';
import { saveCard } from '../../data/memory/cardStore.ts';
import { openDatabase } from '../../data/memory/database.ts';
import { createLocalStore } from '../../data/memory/localStore.ts';
import type { MeetingAnalysis } from '../../data/memory/meetingAnalysis.ts';
import { saveMeetingSeriesInstance } from '../../data/memory/seriesStore.ts';
import { createTranscriptStore } from '../../data/memory/transcriptStore.ts';
import type { MeetingId } from '../../shared/ids.ts';
import type { MeetingsDeps } from './archive.ts';

const FIRST_OF_JUNE = '2026-06-01T10:00:00.000Z';

/** Returns an empty archive for tests to fill. Times are ISO 8601. */
export function newTestArchive() {
  const db = openDatabase(':memory:');
  // The store reads this whenever it asks for the time. Only analyse changes it, and the new time
  // stays in force for later calls.
  let now = FIRST_OF_JUNE;
  const store = createLocalStore(db, { now: () => Date.parse(now) });
  const deps: MeetingsDeps = { db, store, userId: 'mira' };
  let cards = 0;
  return {
    deps,
    async analyse(
      meetingId: MeetingId,
      analysis: Partial<MeetingAnalysis> = {},
      at = FIRST_OF_JUNE,
    ) {
      // Has to precede the save, which may ask the clock for the time.
      now = at;
      const nothing = { decisions: [], actions: [], topics: [], openQuestions: [], nextSteps: [] };
      const whole = { summary: '', shortSummary: '', ...nothing, ...analysis };
      await saveMeetingAnalysis(store, deps.userId, meetingId, whole);
    },
    async inSeries(meetingId: MeetingId, title: string, startedAt: string) {
      // The fixed master id puts all meetings added this way into the same series.
      const instance = { meetingId, title, seriesMasterId: 'series', startedAt };
      await saveMeetingSeriesInstance(store, deps.userId, instance);
    },
    async addCard(meetingId: MeetingId, card: object, userId = deps.userId) {
      cards += 1;
      // The counter gives ids such as card-1 and card-2, but an id in the given card replaces it.
      await saveCard(db, { userId, meetingId, card: { id: `card-${cards}`, ...card } });
    },
    /** Lines as "Speaker: text", ten seconds apart. Without a speaker, only the text. */
    async say(meetingId: MeetingId, startedAt: string, lines: readonly string[]) {
      const segments = lines.map((line, index) => {
        // The speaker ends at the first colon if a space follows: "A: b: c" gives "A" and "b: c".
        // "budget" has no such prefix, so its speaker is undefined.
        const [, speaker, text] = /^(?:([^:]+): )?(.*)$/s.exec(line) ?? [];
        const timestamp = new Date(Date.parse(startedAt) + index * 10_000).toISOString();
        return { text, speaker, timestamp, isFinal: true };
      });
      await createTranscriptStore(db).append(meetingId, segments);
    },
  };
}
