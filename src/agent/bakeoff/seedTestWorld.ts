import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { saveMeetingAnalysis } from '../../memory/analysisStore.ts';
import { type MemoryDb, openDatabase } from '../../memory/database.ts';
import { createLocalStore, type LocalStore } from '../../memory/localStore.ts';
import type { MeetingAnalysis } from '../../memory/meetingAnalysis.ts';
import { addProjectMemoryEntry, type ProjectMemorySection } from '../../memory/projectMemory.ts';
import { SERIES_RECORD_TYPE } from '../../memory/seriesStore.ts';
import { createTranscriptStore } from '../../memory/transcriptStore.ts';
import { envText } from '../../shared/env.ts';

/** The invented meetings and notes that benches start from. */
interface TestWorld {
  readonly meetings: readonly {
    readonly id: string;
    readonly title: string;
    /** ISO 8601. */
    readonly startedAt: string;
    readonly analysis: MeetingAnalysis;
    readonly lines: readonly (readonly [speaker: string, text: string])[];
  }[];
  readonly projectMemory: readonly {
    readonly section: ProjectMemorySection;
    readonly content: string;
  }[];
}

/** What belongs to the world beside its meetings lies in the same folder. */
export const TEST_WORLD_FOLDER = join(import.meta.dirname, '../../../standins/testWorld');

export const TEST_WORLD_PATH =
  envText(process.env, 'KELVO_TEST_WORLD') ?? join(TEST_WORLD_FOLDER, 'world.json');

/** Before the world's later meetings, as in a memory that grew with them. */
const NOTED_AT = '2026-09-30T01:00:00.000Z';
const LINE_MS = 20_000;

/** A memory of its own for each run, which leaves nothing on the disk. Its clock stands still at `now`. */
export async function seedTestWorldStore({
  userId,
  now,
  worldPath = TEST_WORLD_PATH,
}: {
  readonly userId: string;
  /** ISO 8601. */
  readonly now: string;
  readonly worldPath?: string;
}): Promise<{ db: MemoryDb; store: LocalStore }> {
  const world = JSON.parse(readFileSync(worldPath, 'utf8')) as TestWorld;
  const db = openDatabase(':memory:');
  let clock = now;
  const store = createLocalStore(db, { now: () => Date.parse(clock) });
  const transcripts = createTranscriptStore(db);
  for (const { id: meetingId, title, startedAt, analysis, lines } of world.meetings) {
    clock = startedAt;
    const payload = { meetingId, seriesMasterId: `s-${meetingId}`, title, startedAt };
    store.append({ recordType: SERIES_RECORD_TYPE, userId, payload });
    await saveMeetingAnalysis(store, userId, meetingId, analysis);
    const segments = lines.map(([speaker, text], index) => {
      const timestamp = new Date(Date.parse(startedAt) + index * LINE_MS).toISOString();
      return { speaker, text, timestamp, isFinal: true };
    });
    await transcripts.append(meetingId, segments);
  }
  clock = NOTED_AT;
  for (const { section, content } of world.projectMemory) {
    await addProjectMemoryEntry(store, userId, section, { content, reason: 'seed' });
  }
  clock = now;
  return { db, store };
}
