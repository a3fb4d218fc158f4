/*
 * These tests fill a fresh in-memory database through the same writers for cards, notes and
 * analyses that the data layer offers, then check what the evidence collector returns. The clock
 * moves on one day with each reading, so the order of the calls in a test decides which record is
 * newer.
 */
import { beforeEach, expect, it } from 'vitest';

import { ANALYSIS_RECORD_TYPE } from '../../data/memory/analysisStore.ts';
import { saveCard, saveCardDetail } from '../../data/memory/cardStore.ts';
import { type MemoryDb, openDatabase } from '../../data/memory/database.ts';
import { createLocalStore, type LocalStore } from '../../data/memory/localStore.ts';
import { addProjectMemoryEntry } from '../../data/memory/projectMemory.ts';
import { collectIdentityEvidence } from './identityEvidence.ts';

let db: MemoryDb;
let store: LocalStore;
let day = 0;
beforeEach(() => {
  db = openDatabase(':memory:');
  day = 0;
  // Each record is one day newer than the one before.
  store = createLocalStore(db, { now: () => Date.UTC(2026, 0, (day += 1)) });
});

const note = (content: string) =>
  addProjectMemoryEntry(store, 'u', 'decisions', { content, reason: '' });
const analyse = (meetingId: unknown, analysis: unknown) =>
  store.append({ recordType: ANALYSIS_RECORD_TYPE, userId: 'u', payload: { meetingId, analysis } });

it('uses one text from the cards of each meeting, but none from earlier phone answers', async () => {
  // Cards 1 and 2 share meeting m and must merge into one text. Card 3 has the prefix of phone
  // answers and card 4 belongs to another user, so neither may appear.
  for (const [id, meetingId] of [
    ['1', 'm'],
    ['2', 'm'],
    ['3', 'mobile-qa:2026-01-01'],
    ['4', 'other'],
  ] as const) {
    // The number among the items and the string among the sections are malformed on purpose. They
    // must drop out without losing the valid parts beside them.
    const sections = [{ heading: 'Why', items: [`QPX-${id}`, 7] }, 'no section'];
    const card = { id, title: `Card ${id}`, sections };
    await saveCard(db, { userId: id === '4' ? 'other' : 'u', meetingId, card });
  }
  await saveCardDetail(db, 'u', '1', { sections: [{ items: ['in detail'] }] });
  expect(await collectIdentityEvidence(db, 'u')).toEqual([
    {
      text: 'Card 1\nWhy\nQPX-1\nin detail\nCard 2\nWhy\nQPX-2',
      date: expect.stringMatching(/^\d{4}-/) as string,
      sourceId: 'm',
    },
  ]);
});

it('uses notes and the last analysis of each meeting, newest first', async () => {
  await note('Older note');
  analyse('m', { summary: 'outdated' });
  // The blank context, the string among the decisions and the topics that are no list add nothing,
  // which leaves Retries, QPX-1 and QPX-2.
  analyse('m', {
    summary: 'Retries',
    decisions: [{ decision: 'QPX-1', context: ' ' }, 'damaged'],
    nextSteps: [{ text: 'QPX-2' }],
    topics: 'damaged',
  });
  analyse(7, { summary: 'of no meeting' });
  analyse('n', 'damaged');
  await note('  ');
  await note('Newer note');
  // Cuts the stored JSON of one analysis short, so that reading has to get past a payload that
  // can't be parsed.
  db.prepare(`UPDATE memory_records SET payload = '{"damaged' WHERE payload LIKE '%of no%'`).run();
  const texts = async (max?: number) =>
    (await collectIdentityEvidence(db, 'u', max)).map(({ text }) => text);
  expect(await texts()).toEqual(['Newer note', 'Retries\nQPX-1\nQPX-2', 'Older note']);
  expect(await texts(2)).toEqual(['Newer note', 'Retries\nQPX-1\nQPX-2']);
});

it('leaves out the oldest if there are many', async () => {
  // One note more than the default limit of 300, so just Note 1 falls out.
  for (let n = 1; n <= 301; n += 1) await note(`Note ${n}`);
  const docs = await collectIdentityEvidence(db, 'u');
  expect(docs).toHaveLength(300);
  expect(docs.at(-1)?.text).toBe('Note 2');
});
