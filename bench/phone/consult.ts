/*
 * Fills a database with 5,000 past phone questions and their answers, then measures how long
 * `loadConsultMemory` blocks for each of ten new questions. One more card is saved after each
 * question, outside the measurement, so that the next call finds something new. The worst block is
 * reported, and a call that consults nothing throws.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { loadConsultMemory } from '../../src/agent/mobile/consult/consultMemory.ts';
import { saveCardNow } from '../../src/data/memory/cardStore.ts';
import { type MemoryDb, openDatabase } from '../../src/data/memory/database.ts';
import { createLocalStore } from '../../src/data/memory/localStore.ts';
import { asMeetingId } from '../../src/shared/ids.ts';
import { inTransaction } from '../../src/shared/sqlite.ts';
import { seededRandom, WORDS } from '../memory/partition.ts';
import type { Report } from '../report.ts';
import { longestBlock } from '../shared/longestBlock.ts';

const CARDS = 5000;
const CARDS_A_DAY = 10;
const DAY_MS = 86_400_000;
const userId = 'mira';

/** How long a live meeting waits for a phone question that looks back over years of others. */
export async function benchConsult(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-consult-'));
  try {
    const path = join(folder, 'store.db');
    const filled = openDatabase(path);
    inTransaction(filled, () => {
      for (let index = 0; index < CARDS; index += 1) saveConsult(filled, index);
    });
    filled.close();

    // A new connection, so that the first question doesn't profit from what the filling left in
    // the old one's cache.
    const db = openDatabase(path);
    const meetings = { db, store: createLocalStore(db), userId } as const;
    const blocks: number[] = [];
    for (let index = 0; index < 10; index += 1) {
      // The first question reads all of them, later ones only what has been added since.
      const question = { id: 'q', at: '', question: sentence(index), briefDate: '' };
      blocks.push(
        await longestBlock(async () => {
          const { pastConsults } = await loadConsultMemory(question, meetings);
          if (!pastConsults) throw new Error('Nothing was consulted.');
        }),
      );
      saveConsult(db, CARDS + index);
    }
    db.close();
    report('consult.block', Math.max(...blocks), 'ms');
  } finally {
    await rm(folder, { recursive: true });
  }
}

/**
 * Shared by the filling and the questions, so the words depend on the order of the calls.
 */
const random = seededRandom();
const words = (count: number): string =>
  Array.from({ length: count }, () => WORDS[Math.floor(WORDS.length ** random()) - 1]).join(' ');

/** A few questions are asked again and again. */
const sentence = (index: number): string =>
  index % 3 === 0 ? `What is next on ${WORDS[index % 30]}?` : `${words(8)}?`;

function saveConsult(db: MemoryDb, index: number): void {
  const day = Math.floor(index / CARDS_A_DAY);
  // Cards are 2.4 hours apart: card 0 is 500 days old, and card 5,000 would fall on the present
  // moment. Ten consecutive cards share a meeting id, so cards 0 to 9 belong to `mobile-qa:0`.
  const askedAt = new Date(Date.now() - (CARDS - index) * (DAY_MS / CARDS_A_DAY)).toISOString();
  const sections = [1, 2].map(() => ({ heading: words(3), items: [1, 2, 3].map(() => words(20)) }));
  // Every third question has one of only ten wordings: cards 3 and 33 both ask about `WORDS[3]`.
  // The others consist of eight drawn words.
  const card = { id: `card-${index}`, requestedQuery: sentence(index), askedAt, sections };
  saveCardNow(db, { userId, meetingId: asMeetingId(`mobile-qa:${day}`), card });
}
