/*
 * Turns stored memory into dated texts in which ticket keys can be counted. Three async generators
 * read cards, project notes and analyses and skip whatever has no text. A shared helper pulls from
 * each until the limit is reached, and the results are then merged by date and cut to the same
 * limit. Each text carries a source id, which is the meeting for cards and analyses and the record
 * itself for a note.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';

import { ANALYSIS_RECORD_TYPE } from '../../data/memory/analysisStore.ts';
import {
  listCards,
  listMeetingIdsByNewestCard,
  type StoredCard,
} from '../../data/memory/cardStore.ts';
import type { MemoryDb } from '../../data/memory/database.ts';
import { newestRecords } from '../../data/memory/newestRecords.ts';
import { PROJECT_MEMORY_RECORD_TYPE } from '../../data/memory/projectMemory.ts';
import type { UserId } from '../../shared/ids.ts';
import { isRecord, recordsOf, textField, type UnknownRecord } from '../../shared/input.ts';
import { compareTexts } from '../../shared/text.ts';
import { contentWords } from '../meetings/meetingDoc.ts';
import { MOBILE_QA_PREFIX } from '../meetings/mobileQa.ts';
import type { IdentityEvidenceDoc } from './projectIdentity.ts';

const DEFAULT_MAX_DOCS = 300;

/**
 * Yields the newest texts in a user's memory that mention tickets: cards, project memory and analyses.
 * Leaves out transcripts, since speech recognition rarely writes a spoken ticket key correctly. Reads a
 * little at a time, because this runs while a meeting starts.
 */
export async function collectIdentityEvidence(
  db: MemoryDb,
  userId: UserId,
  maxDocs: number = DEFAULT_MAX_DOCS,
): Promise<IdentityEvidenceDoc[]> {
  // Any one source may hold all of the newest texts, so each is read up to the full limit. By
  // default up to 900 texts are collected here and 300 are kept.
  const docs = [
    ...(await take(maxDocs, cardEvidenceDocs(db, userId))),
    ...(await take(maxDocs, entryDocs(db))),
    ...(await take(maxDocs, analysisDocs(db))),
  ];
  // The swapped arguments put the newest first. The sort is stable, so on equal dates cards stay
  // before notes, and notes before analyses.
  return docs.toSorted((a, b) => compareTexts(b.date, a.date)).slice(0, maxDocs);
}

async function take<Item>(max: number, items: AsyncIterable<Item>): Promise<Item[]> {
  const collected: Item[] = [];
  for await (const item of items) {
    collected.push(item);
    // Leaving the loop also ends the generator, so no further records are read. The check follows
    // the push, so a limit of 0 still collects one item, which the final slice removes.
    if (collected.length >= max) break;
  }
  return collected;
}

/** One per meeting, so that a meeting with many cards has no more weight than any other. */
async function* cardEvidenceDocs(
  db: MemoryDb,
  userId: UserId,
): AsyncGenerator<IdentityEvidenceDoc, void, void> {
  for (const sourceId of listMeetingIdsByNewestCard(db, userId)) {
    if (sourceId.startsWith(MOBILE_QA_PREFIX)) continue;
    const cards = listCards(db, userId, sourceId);
    const text = joined(cards.flatMap(cardTexts));
    // The fallback date is never yielded, because a meeting without cards has no text either.
    if (text !== '') yield { text, date: cards.at(-1)?.createdAt ?? '', sourceId };
    // The cards are read synchronously, so this lets other work run between two meetings.
    await nextTurn();
  }
}

function cardTexts({ card, detail }: StoredCard): (string | undefined)[] {
  return [textField(card, 'title'), ...contentWords(card), ...contentWords(detail)];
}

/** Replaced notes count too, because they also mentioned the ticket. */
async function* entryDocs(db: MemoryDb): AsyncGenerator<IdentityEvidenceDoc, void, void> {
  for await (const { id, createdAt, payload } of newestRecords(db, PROJECT_MEMORY_RECORD_TYPE)) {
    const text = joined([textField(payload, 'content')]);
    if (text !== '') yield { text, date: createdAt, sourceId: id };
  }
}

/** The newest analysis of each meeting. */
async function* analysisDocs(db: MemoryDb): AsyncGenerator<IdentityEvidenceDoc, void, void> {
  const met = new Set<string>();
  for await (const { createdAt, payload } of newestRecords(db, ANALYSIS_RECORD_TYPE)) {
    const sourceId = textField(payload, 'meetingId');
    const analysis = isRecord(payload) && payload['analysis'];
    if (sourceId === undefined || !isRecord(analysis) || met.has(sourceId)) continue;
    const text = joined(analysisTexts(analysis));
    // A meeting counts as met only once an analysis gave some text. If its newest one is empty or
    // damaged, an older one is used instead.
    if (text === '') continue;
    met.add(sourceId);
    yield { text, date: createdAt, sourceId };
  }
}

/**
 * Each row names a list in the analysis, then the fields to read from each of its items.
 */
const LISTS_OF_ANALYSIS = [
  ['decisions', 'decision', 'context'],
  ['actions', 'action', 'context'],
  ['topics', 'name', 'summary'],
  ['openQuestions', 'text'],
  ['nextSteps', 'text'],
] as const;

function analysisTexts(analysis: UnknownRecord): (string | undefined)[] {
  return [
    textField(analysis, 'summary'),
    textField(analysis, 'shortSummary'),
    ...LISTS_OF_ANALYSIS.flatMap(([list, ...fields]) =>
      recordsOf(analysis[list]).flatMap((item) => fields.map((field) => textField(item, field))),
    ),
  ];
}

function joined(texts: readonly (string | undefined)[]): string {
  // Blank texts are dropped, but the others are joined untrimmed. If nothing is left, the result
  // is empty, which callers take as no evidence.
  return texts.filter((text) => text?.trim()).join('\n');
}
