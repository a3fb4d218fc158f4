import type { MeetingId } from '../../shared/ids.ts';
import { prepared } from '../../shared/sqlite.ts';
import type { MemoryDb } from './database.ts';
import { inScope, type SegmentScope, scopeValues } from './segmentScope.ts';

/** A final utterance that a search found. */
export interface SegmentSearchHit {
  /** The segment's position in the order of insertion. Unique. */
  readonly ord: number;
  readonly meetingId: MeetingId;
  readonly speaker: string | null;
  readonly text: string;
  readonly timestamp: string;
  /** The text around the words that were found, with "…" where it was cut. */
  readonly snippet: string;
}

export interface MeetingDocHit {
  readonly meetingId: MeetingId;
  readonly snippet: string;
}

interface SearchOptions {
  /** Defaults to 200. */
  readonly limit?: number | undefined;
}

const DEFAULT_LIMIT = 200;
const MAX_QUERY_TOKENS = 12;

/**
 * A live meeting has to wait while a search ranks, about a millisecond for every two thousand rows. As
 * long as the words of a query occur in no more rows than this in total, every match is ranked.
 */
const MAX_RANKED_ROWS = 20_000;
/** A word that occurs in more rows than this says next to nothing. */
const MAX_TERM_ROWS = 40_000;
/** The index reads every row of each word, even though it ranks only some of them. */
const MAX_READ_ROWS = 80_000;

/**
 * Returns the final utterances that contain every word of the query, best first, followed by those that
 * contain some. Words match by their stem.
 */
export function searchSegments(
  db: MemoryDb,
  query: string,
  { limit = DEFAULT_LIMIT, scope }: SearchOptions & { readonly scope?: SegmentScope } = {},
): SegmentSearchHit[] {
  return search(db, 'seg_fts', query, limit, rankSegments(scope), scope?.meetingIds);
}

/** Returns meetings by their documents, in the same order. If any are given, searches only those. */
export function searchMeetingDocs(
  db: MemoryDb,
  query: string,
  { limit = DEFAULT_LIMIT, meetingIds }: SearchOptions & { meetingIds?: readonly MeetingId[] } = {},
): MeetingDocHit[] {
  return search(db, 'doc_fts', query, limit, rankDocs(meetingIds));
}

type Index = 'seg_fts' | 'doc_fts';

/** What the index searches for, and the maximum number of rows that contain it. */
interface Term {
  readonly text: string;
  readonly rows: number;
}

interface Ranked<Hit> {
  /** Identifies the result, so that it is returned only once. */
  readonly key: unknown;
  /** Lower is better. */
  readonly score: number;
  readonly toHit: () => Hit;
}

/** A range of an index. */
interface Rows {
  readonly after: number;
  readonly upTo: number;
}

const ALL_ROWS: Rows = { after: 0, upTo: Number.MAX_SAFE_INTEGER };

/** Numbers are bound as floats, and an index can't use those to narrow its range. */
const rowsOf = (index: Index) =>
  `${index}.rowid > CAST(@after AS INTEGER) AND ${index}.rowid <= CAST(@upTo AS INTEGER)`;

/** Ranks the matching rows, best first. */
type Rank<Hit> = (db: MemoryDb, match: string, rows: Rows, limit: number) => Ranked<Hit>[];

function search<Hit>(
  db: MemoryDb,
  index: Index,
  query: string,
  limit: number,
  rank: Rank<Hit>,
  meetingIds?: readonly MeetingId[],
): Hit[] {
  const typed = (query.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).slice(0, MAX_QUERY_TOKENS);
  const words = [...new Set(typed)];
  if (words.length === 0 || limit <= 0) return [];
  // In quotes, nothing that somebody typed is an operator.
  const terms = words.map((word) => ({
    text: `"${word}"`,
    rows: countRows(db, index, `"${word}"`),
  }));
  const rows = rowsToRank(db, index, byRarity(terms)[0]!, meetingIds);
  const ranked = (match: string) => rank(db, match, rows, limit);

  const hits = new Map<unknown, () => Hit>();
  const add = ({ key, toHit }: Ranked<Hit>) => hits.has(key) || hits.set(key, toHit);
  ranked(terms.map(({ text }) => text).join(' ')).forEach(add);
  if (terms.length > 1 && hits.size < limit) {
    const some = matchesOfSome(terms).flatMap(ranked);
    some.toSorted((a, b) => a.score - b.score).forEach(add);
  }
  return [...hits.values()].slice(0, limit).map((toHit) => toHit());
}

/**
 * Returns queries for rows with any of the terms, which come in the order of the query. If there are
 * too many rows to rank, the queries select those that are likely to rank high: with two terms side by
 * side, with a rarer term and a more common one, or with one of the rarest.
 */
function matchesOfSome(terms: readonly Term[]): string[] {
  const counted = byRarity(terms).filter(
    ({ rows }, position) => position === 0 || rows <= MAX_TERM_ROWS,
  );
  const selective = rarestWithin(counted, MAX_READ_ROWS);
  if (rarestWithin(selective, MAX_RANKED_ROWS).length === selective.length) {
    const all = anyOf(selective);
    return selective.length === terms.length ? [all] : [all, twoSideBySide(terms)];
  }
  const half = Math.ceil(selective.length / 2);
  return [
    twoSideBySide(terms),
    `(${anyOf(selective.slice(0, half))}) AND (${anyOf(selective.slice(half))})`,
    anyOf(rarestWithin(selective, MAX_RANKED_ROWS / 4)),
  ];
}

/** Finds an exact phrase, however common its words are. */
function twoSideBySide(terms: readonly Term[]): string {
  const pairs = terms.slice(1).map((term, position) => {
    const before = terms[position]!;
    return { text: `${before.text} + ${term.text}`, rows: Math.min(before.rows, term.rows) };
  });
  return anyOf(rarestWithin(byRarity(pairs), MAX_RANKED_ROWS));
}

function byRarity(terms: readonly Term[]): Term[] {
  return terms.toSorted((a, b) => a.rows - b.rows);
}

/**
 * Returns the first term, and further ones as long as they occur in no more than this many rows in
 * total.
 */
function rarestWithin(terms: readonly Term[], maxRows: number): Term[] {
  let rows = 0;
  return terms.filter((term, position) => {
    rows += term.rows;
    return position === 0 || rows <= maxRows;
  });
}

function anyOf(terms: readonly Term[]): string {
  return terms.map(({ text }) => text).join(' OR ');
}

/** How often common words occur. This only decides what is ranked, so it may be out of date. */
const knownCounts = new WeakMap<MemoryDb, Map<string, number>>();
const COMMON_FROM_ROWS = 1_000;

/** Returns how many rows contain the term. Stops counting when a term says next to nothing. */
function countRows(db: MemoryDb, index: Index, term: string): number {
  let known = knownCounts.get(db);
  if (!known) knownCounts.set(db, (known = new Map()));
  const key = `${index} ${term}`;
  let rows = known.get(key);
  if (rows === undefined) {
    rows =
      prepared<[string, number], { rows: number }>(
        db,
        `SELECT count(*) AS rows FROM (SELECT 1 FROM ${index} WHERE ${index} MATCH ? LIMIT ?)`,
      ).get(term, MAX_TERM_ROWS + 1)?.rows ?? 0;
    if (rows >= COMMON_FROM_ROWS) known.set(key, rows);
  }
  return rows;
}

/** For more meetings than this, finding their ends usually costs more than it saves. */
const MAX_MEETINGS_WITH_ENDS = 100;

/**
 * Returns the range that contains the meetings, since they are stored one after the other. If even the
 * rarest term is everywhere, returns only its newest rows.
 */
function rowsToRank(
  db: MemoryDb,
  index: Index,
  rarest: Term,
  meetingIds: readonly MeetingId[] | undefined,
): Rows {
  const isEverywhere = rarest.rows > MAX_TERM_ROWS;
  const rows =
    meetingIds && (isEverywhere || meetingIds.length <= MAX_MEETINGS_WITH_ENDS)
      ? rowsOfMeetings(db, meetingIds)
      : ALL_ROWS;
  if (!isEverywhere) return rows;
  const row = prepared<[object], { start: number }>(
    db,
    `SELECT rowid AS start FROM ${index} WHERE ${index} MATCH @text AND ${rowsOf(index)}
     ORDER BY rowid DESC LIMIT 1 OFFSET @newest`,
  ).get({ text: rarest.text, ...rows, newest: MAX_TERM_ROWS });
  return row ? { ...rows, after: row.start } : rows;
}

function rowsOfMeetings(db: MemoryDb, meetingIds: readonly MeetingId[]): Rows {
  const ends = prepared<[string], { first: number | null; last: number | null }>(
    db,
    `SELECT min(ord) AS first, max(ord) AS last FROM transcript_segments
     WHERE meeting_id IN (SELECT value FROM json_each(?))`,
  ).get(JSON.stringify(meetingIds));
  return { after: (ends?.first ?? 0) - 1, upTo: ends?.last ?? 0 };
}

function rankSegments(scope: SegmentScope | undefined): Rank<SegmentSearchHit> {
  // Looking up each match costs as much as ranking it. Without a scope, interim ones are removed
  // afterwards.
  const narrowed = scope
    ? {
        join: 'CROSS JOIN transcript_segments ON ord = seg_fts.rowid',
        and: `AND ${inScope(scope)}`,
      }
    : { join: '', and: '' };
  const sql = `SELECT ord, meeting_id AS meetingId, speaker, text, timestamp, snippet,
            is_final AS isFinal, score
     FROM (SELECT seg_fts.rowid AS hit, bm25(seg_fts) AS score,
                  snippet(seg_fts, 0, '', '', '…', 24) AS snippet
           FROM seg_fts ${narrowed.join}
           WHERE seg_fts MATCH @match AND ${rowsOf('seg_fts')}
             ${narrowed.and} ORDER BY score LIMIT @taken)
     CROSS JOIN transcript_segments ON ord = hit
     ORDER BY score`;
  return (db, match, rows, limit) => {
    const statement = prepared<[object], SegmentSearchHit & { isFinal: number; score: number }>(
      db,
      sql,
    );
    for (let taken = limit; ; taken *= 4) {
      const found = statement.all({ match, ...rows, ...scopeValues(scope ?? {}), taken });
      const final = found.filter(({ isFinal }) => isFinal === 1);
      if (final.length >= limit || found.length < taken) {
        return final
          .slice(0, limit)
          .map(({ isFinal: _, score, ...hit }) => ({ key: hit.ord, score, toHit: () => hit }));
      }
    }
  };
}

function rankDocs(meetingIds: readonly MeetingId[] | undefined): Rank<MeetingDocHit> {
  const within = meetingIds
    ? 'AND meeting_docs.meeting_id IN (SELECT value FROM json_each(@meetingIds))'
    : '';
  const sql = `SELECT doc_row AS docRow, meeting_docs.meeting_id AS meetingId, bm25(doc_fts) AS score
     FROM doc_fts CROSS JOIN meeting_docs ON doc_row = doc_fts.rowid
     WHERE doc_fts MATCH @match AND ${rowsOf('doc_fts')} ${within}
     ORDER BY score LIMIT @limit`;
  // Cutting a long document costs far more than ranking it, so only what is returned is cut.
  const cut = (db: MemoryDb, match: string, docRow: number) =>
    prepared<[string, number], { snippet: string }>(
      db,
      `SELECT snippet(doc_fts, 1, '', '', '…', 24) AS snippet FROM doc_fts
       WHERE doc_fts MATCH ? AND rowid = CAST(? AS INTEGER)`,
    ).get(match, docRow)?.snippet ?? '';
  return (db, match, rows, limit) =>
    prepared<[object], { docRow: number; meetingId: MeetingId; score: number }>(db, sql)
      .all({ match, ...rows, meetingIds: JSON.stringify(meetingIds ?? []), limit })
      .map(({ docRow, meetingId, score }) => ({
        key: meetingId,
        score,
        toHit: () => ({ meetingId, snippet: cut(db, match, docRow) }),
      }));
}
