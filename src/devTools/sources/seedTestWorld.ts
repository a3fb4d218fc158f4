/*
 * Fills an in-memory database with the meetings, project notes and earlier questions of a JSON
 * file. `seedTestWorldStore` reads the default file and passes its content to `seedWorld`, which
 * writes it through the memory's own storage functions. The store's writes share one movable
 * clock, which is set to the time of each meeting or note before that is written and to `now` at
 * the end. The order of the steps therefore decides how records are dated.
 */
import { join } from 'node:path';

import { keepExchange } from '../../agent/mobile/questions/qaCards.ts';
import type { MeetingsDeps } from '../../core/meetings/archive.ts';
import { saveMeetingAnalysis } from '../../data/memory/analysisStore.ts';
import { openDatabase } from '../../data/memory/database.ts';
import { createLocalStore } from '../../data/memory/localStore.ts';
import type { MeetingAnalysis } from '../../data/memory/meetingAnalysis.ts';
import {
  addProjectMemoryEntry,
  type ProjectMemorySection,
} from '../../data/memory/projectMemory.ts';
import { SERIES_RECORD_TYPE } from '../../data/memory/seriesStore.ts';
import { createTranscriptStore } from '../../data/memory/transcriptStore.ts';
import { envText } from '../../shared/env.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { asRecord } from '../../shared/input.ts';
import { readJsonFile } from '../../shared/jsonFile.ts';

/** The invented meetings and notes that benches start from. */
export interface TestWorld {
  readonly meetings: readonly {
    readonly id: MeetingId;
    readonly title: string;
    /** ISO 8601. */
    readonly startedAt: string;
    /** Undefined for a meeting that hasn't been written up yet. */
    readonly analysis?: Partial<MeetingAnalysis>;
    readonly lines: readonly (readonly [speaker: string, text: string])[];
  }[];
  readonly projectMemory: readonly {
    readonly section: ProjectMemorySection;
    readonly content: string;
    /** ISO 8601. Defaults to the same time for all entries. */
    readonly notedAt?: string;
  }[];
  /** Earlier questions from the phone. */
  readonly consults?: readonly {
    readonly id: string;
    readonly at: string;
    readonly question: string;
    readonly answer: string;
  }[];
}

/** The folder of the test world, which also has everything else that belongs to it. */
export const TEST_WORLD_FOLDER = join(import.meta.dirname, '../../../standins/testWorld');

/**
 * Evaluated once, when the module loads, so setting the variable later has no effect.
 */
export const TEST_WORLD_PATH =
  envText(process.env, 'KELVO_TEST_WORLD') ?? join(TEST_WORLD_FOLDER, 'world.json');

/** Before the world's later meetings, as if the memory had grown along with them. */
const NOTED_AT = '2026-09-30T01:00:00.000Z';
/**
 * The lines of a meeting carry no times of their own, so they are spaced evenly by this step.
 */
const LINE_MS = 20_000;

interface SeedOptions extends Pick<MeetingsDeps, 'userId' | 'userName'> {
  /** ISO 8601. */
  readonly now: string;
}

export async function readTestWorld(path: string = TEST_WORLD_PATH): Promise<TestWorld> {
  const content = await readJsonFile(path);
  const { meetings, projectMemory } = asRecord(content);
  // Only the presence of the two lists is checked. Their entries are taken as they stand, and
  // `consults` may be missing.
  if (Array.isArray(meetings) && Array.isArray(projectMemory)) return content as TestWorld;
  throw new Error(`${path} has no test world`);
}

export async function seedTestWorldStore(options: SeedOptions): Promise<MeetingsDeps> {
  return await seedWorld(await readTestWorld(), options);
}

/**
 * Creates a separate memory for each run, which leaves nothing on disk. Its clock stands still at
 * `now`.
 */
export async function seedWorld(
  { meetings, projectMemory, consults = [] }: TestWorld,
  { userId, userName, now }: SeedOptions,
): Promise<MeetingsDeps> {
  const db = openDatabase(':memory:');
  // The store's `now` reads this variable at each call, so assigning to it changes the time the
  // store sees from then on.
  let clock = now;
  const store = createLocalStore(db, { now: () => Date.parse(clock) });
  const transcripts = createTranscriptStore(db);
  for (const { id: meetingId, title, startedAt, analysis, lines } of meetings) {
    clock = startedAt;
    // The series id is derived from the meeting's id, so meetings with different ids never share a
    // series.
    const payload = { meetingId, seriesMasterId: `s-${meetingId}`, title, startedAt };
    store.append({ recordType: SERIES_RECORD_TYPE, userId, payload });
    if (analysis) await saveMeetingAnalysis(store, userId, meetingId, wholeAnalysis(analysis));
    const segments = lines.map(([speaker, text], index) => {
      // For a meeting that starts at 09:00:00, the third line has index 2 and gets 09:00:40.
      const timestamp = new Date(Date.parse(startedAt) + index * LINE_MS).toISOString();
      return { speaker, text, timestamp, isFinal: true };
    });
    await transcripts.append(meetingId, segments);
  }
  for (const { section, content, notedAt = NOTED_AT } of projectMemory) {
    clock = notedAt;
    // Awaited one by one, because the next round moves the shared clock and a write still under
    // way could get the wrong time.
    await addProjectMemoryEntry(store, userId, section, { content, reason: 'seed' });
  }
  // Has to follow the last meeting and note. The caller's later records are dated by this value
  // too, since the clock isn't moved again.
  clock = now;
  const memory = { db, store, userId, userName };
  for (const { id, at, question, answer } of consults) {
    // The brief's date is the day part of `at`: `2026-09-30T01:00:00.000Z` gives `2026-09-30`. The
    // same text serves as the written and the spoken answer.
    keepExchange(memory, {
      id,
      at,
      question,
      briefDate: at.slice(0, 10),
      answerMarkdown: answer,
      spokenAnswer: answer,
      deferToDesktop: false,
      freshnessNote: '',
    });
  }
  return memory;
}

/**
 * Fills the gaps of a partial analysis. The given fields are spread last and so win over the
 * defaults: `{ summary: 'A' }` gets `A` as its short summary too and five empty lists, while a
 * `shortSummary` of its own would be kept.
 */
function wholeAnalysis(fields: Partial<MeetingAnalysis>): MeetingAnalysis {
  const { summary = '' } = fields;
  const nothing = { decisions: [], actions: [], topics: [], openQuestions: [], nextSteps: [] };
  return { summary, shortSummary: summary, ...nothing, ...fields };
}
