/*
 * Fills a temporary database with 1,000 meetings of 300 segments each, then with cards and project
 * memory entries, and gives its path to the benches. They share one file, so what one bench writes
 * is there for the next. The text comes from invented words and a seeded generator, so every run
 * stores the same words.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { saveCard } from '../../src/data/memory/cardStore.ts';
import { openDatabase } from '../../src/data/memory/database.ts';
import { createLocalStore } from '../../src/data/memory/localStore.ts';
import { addProjectMemoryEntry } from '../../src/data/memory/projectMemory.ts';
import { createTranscriptStore } from '../../src/data/memory/transcriptStore.ts';
import { asMeetingId } from '../../src/shared/ids.ts';

const MEETINGS = 1_000;
const SEGMENTS = 300_000;
const CARDS = 10_000;
export const UNSENT_RECORDS = 10_000;

const WORDS_OF_SEGMENT = 16;
const SYLLABLES = ['ba', 'de', 'ki', 'lo', 'mu', 'na', 'pe', 'ri', 'so', 'tu', 'va', 'zo'];

/** Sorted by frequency: in speech, the n-th word occurs about 1/n as often as the first. */
export const WORDS: readonly string[] = Array.from({ length: 8_000 }, (_, rank) => {
  let word = 'k';
  // Writes rank + 12 in base 12, lowest digit first, one syllable per digit. Rank 0 gives 12, so
  // "ba", then "de": "kbade". Starting at 12 ensures at least two syllables, and different ranks
  // give different words.
  for (let rest = rank + 12; rest > 0; rest = Math.floor(rest / 12)) word += SYLLABLES[rest % 12];
  return word;
});

let filled: Promise<string> | undefined;

/**
 * Returns the database file of somebody who has used the program for years. It is created once for all
 * benches of a run, and then deleted.
 */
export function filledPartition(): Promise<string> {
  // Keeps the promise, not the path, so that a call during the filling waits for the same file.
  return (filled ??= fill());
}

async function fill(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'kelvo-bench-memory-'));
  // Exit handlers can't wait for promises, hence the synchronous removal.
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'store.db');
  const db = openDatabase(path);
  const random = seededRandom();
  // The power favours low ranks: 0.5 gives 8,000 ** 0.5 ≈ 89.4, so index 88. As `random` stays
  // strictly between 0 and 1, the index is never negative.
  const words = (count: number) =>
    Array.from({ length: count }, () => WORDS[Math.floor(WORDS.length ** random()) - 1]).join(' ');

  const transcripts = createTranscriptStore(db);
  const perMeeting = SEGMENTS / MEETINGS;
  for (let meeting = 0; meeting < MEETINGS; meeting += 1) {
    const start = Date.UTC(2025, 0, 1) + meeting * 3_600_000;
    const segments = Array.from({ length: perMeeting }, (_, n) => ({
      text: words(WORDS_OF_SEGMENT),
      speaker: `Speaker ${n % 5}`,
      timestamp: new Date(start + n * 10_000).toISOString(),
      isFinal: true,
    }));
    await transcripts.append(asMeetingId(`meeting-${meeting}`), segments);
  }

  // One transaction for all of these, instead of a commit for each.
  db.exec('BEGIN');
  for (let n = 0; n < CARDS; n += 1) {
    const card = { id: `card-${n}`, title: words(5), body: words(60) };
    await saveCard(db, { userId: 'u', meetingId: asMeetingId(`meeting-${n % MEETINGS}`), card });
  }
  const store = createLocalStore(db);
  for (let n = 0; n < UNSENT_RECORDS; n += 1) {
    await addProjectMemoryEntry(store, 'u', 'decisions', { content: words(25), reason: words(15) });
  }
  db.exec('COMMIT');
  db.close();
  return path;
}

/** Returns the same numbers in every run. */
export function seededRandom(): () => number {
  let state = 1;
  return () => {
    // The product stays below 2 ** 53, so it is exact. The modulus is prime, so the state never
    // becomes 0 and gets stuck there.
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}
