/*
 * Checks full-text search over transcript segments and over meeting documents, each against an
 * in-memory database. Many expected results are ordered lists, so they fix the ranking as well as
 * the matches. Some cases insert tens of thousands of common lines, because the few good hits must
 * still be found among them.
 */
import { describe, expect, it } from 'vitest';

import { asMeetingId } from '../../shared/ids.ts';
import { type MemoryDb, openDatabase } from './database.ts';
import { rebuildMeetingDocs } from './meetingDocs.ts';
import { searchMeetingDocs, searchSegments } from './search.ts';
import type { SegmentScope } from './segmentScope.ts';
import { createTranscriptStore } from './transcriptStore.ts';

/**
 * Strings become final segments and objects interim ones, all in meeting "m" with the same time
 * and speaker, so that these can't affect the ranking.
 */
async function transcriptOf(...texts: (string | { interim: string })[]): Promise<MemoryDb> {
  const db = openDatabase(':memory:');
  const segments = texts.map((text) => ({
    text: typeof text === 'string' ? text : text.interim,
    speaker: 'Ana',
    timestamp: '2026-06-02T10:00:00.000Z',
    isFinal: typeof text === 'string',
  }));
  await createTranscriptStore(db).append('m', segments);
  return db;
}
const found = (db: MemoryDb, query: string, limit?: number) =>
  searchSegments(db, query, { limit }).map(({ text }) => text);

describe('searchSegments', () => {
  it('ranks segments with every word, by its stem, before those with only some', async () => {
    // Has 36 words, so its length would rank it low. It must come first because no other final
    // segment has both words. The interim one has them too, but must not appear.
    const every = `The releases were ${'long and quite boringly '.repeat(8)} postponed`;
    const db = await transcriptOf(
      'release release',
      'nothing of it',
      { interim: 'postponed release' },
      every,
      'a release',
    );
    expect(found(db, 'RELEASE, postponing!')).toEqual([every, 'release release', 'a release']);
    expect(found(db, 'release')).toHaveLength(3);
    expect(found(db, 'release postponed', 1)).toEqual([every]);
    expect(found(db, 'release', 0)).toEqual([]);
    expect(searchSegments(db, 'nothing')).toEqual([
      {
        ord: 2,
        meetingId: 'm',
        speaker: 'Ana',
        text: 'nothing of it',
        timestamp: '2026-06-02T10:00:00.000Z',
        snippet: 'nothing of it',
      },
    ]);
    const [{ snippet } = { snippet: '' }] = searchSegments(db, 'postponed');
    expect(snippet).toMatch(/^….* postponed$/);
  });

  it('treats anything that is typed as words', async () => {
    const db = await transcriptOf('say not or near', 'the co-op’s text: café');
    // In an FTS5 query these would be operators, an open quote, a prefix or a column filter.
    for (const query of ['NOT', '"near', 'or*', 'NEAR(say', '-say', '^say', 'text:say']) {
      expect(found(db, query)[0], query).toBe('say not or near');
    }
    expect(found(db, "co-op's")).toHaveLength(1);
    expect(found(db, 'CAFÉ')).toHaveLength(1);
    expect(found(db, ' -"*():^ ')).toEqual([]);
    // With "say" the query has 13 words. As the last of them it is ignored, as the first it is
    // found.
    const twelve = 'a b c d e f g h i j k l';
    expect([found(db, `${twelve} say`), found(db, `say ${twelve}`)]).toMatchObject([[], [{}]]);
  });

  it('continues past interim utterances that rank higher', async () => {
    // These 30 one-word lines rank above both final ones, so taking the best 2 hits and then
    // dropping interim ones would return nothing.
    const interim = Array.from({ length: 30 }, () => ({ interim: 'budget' }));
    const db = await transcriptOf(...interim, 'the budget of next year', 'a budget');
    expect(found(db, 'budget', 2)).toEqual(['a budget', 'the budget of next year']);
  });

  it('finds segments by the rarer words if the others are everywhere', async () => {
    const common = Array.from({ length: 41_000 }, (_, index) =>
      index % 2 ? 'we talk' : 'we plan',
    );
    const db = await transcriptOf('kafka', ...common, 'we know kafka', 'a plan for kafka');
    const aboutKafka = ['a plan for kafka', 'kafka', 'we know kafka'];
    // The words "we", "plan" and "talk" each occur in 20,500 lines or more, yet those lines must
    // not show up beside the three about kafka. "lag" occurs nowhere and must not prevent hits.
    for (const query of ['we kafka lag', 'talk plan kafka']) {
      expect(found(db, query).toSorted(), query).toEqual(aboutKafka);
    }
    expect(found(db, 'we')).toHaveLength(200);
  });
});

describe('searchSegments within a scope', () => {
  const said = (text: string, speaker = 'Ana', isFinal = true) => {
    return { text, speaker, timestamp: '2026-06-02T10:00:00.000Z', isFinal };
  };

  it('finds a meeting’s lines, however many better ones there are elsewhere', async () => {
    const db = openDatabase(':memory:');
    const { append } = createTranscriptStore(db);
    await append('old', [said('The budget of the year is what we talk about'), said('hello')]);
    // These lines are shorter than the one in "old" and so rank above it, 41,000 times.
    await append('new', Array<object>(41_000).fill(said('the budget')));
    await append('late', [said('Bea’s budget', 'Bea'), said('budget', 'Bea', false)]);
    const find = (query: string, scope: SegmentScope) =>
      searchSegments(db, query, { scope }).map((hit) => `${hit.meetingId} ${hit.text}`);

    const inOld = ['old The budget of the year is what we talk about'];
    expect(find('budget', { meetingIds: ['old'] })).toEqual(inOld);
    // None of these 200 meetings has a segment. They only make the list long.
    const otherMeetings = Array.from({ length: 200 }, (_, n) => asMeetingId(`none ${n}`));
    expect(find('the budget', { meetingIds: [...otherMeetings, 'old'] })).toEqual(inOld);
    expect(find('budget', { speakers: ['Bea', 'bea'] })).toEqual(['late Bea’s budget']);
    expect(find('budget', { meetingIds: ['old'], speakers: ['Bea'] })).toEqual([]);
    // An empty list means no meeting, not every meeting.
    expect(find('budget', { meetingIds: [] })).toEqual([]);
  });
});

it('finds an exact phrase, however common its words are', async () => {
  const many = (count: number, text: string) => Array<string>(count).fill(text);
  // Each word of the query occurs in about 7,000 lines. The wanted line is longer and lacks
  // "when", but has "release date" as neighbouring words.
  const others = [...many(7200, 'when'), ...many(7000, 'a release'), ...many(6900, 'a date')];
  const said = 'So the release date moves to the end of the month, as far as anybody knows';
  const db = await transcriptOf(...others, said, 'a date');
  expect(found(db, 'when release date')[0]).toBe(said);
});

describe('searchMeetingDocs', () => {
  const docsOf = (docs: Record<string, string>) =>
    Object.entries(docs).map(([meetingId, doc]) => ({
      meetingId: asMeetingId(meetingId),
      madeFrom: doc,
      makeDoc: () => doc,
    }));

  it('returns each meeting once, and only from the latest documents', async () => {
    const db = openDatabase(':memory:');
    await rebuildMeetingDocs(db, docsOf({ gone: 'release', a: 'release of the budget' }));
    // Replaces the whole set: "gone" disappears and "a" gets its new text. The meeting called
    // "release" is found by its text "budget", since ids aren't indexed.
    await rebuildMeetingDocs(
      db,
      docsOf({ release: 'budget', a: 'release, budget', b: 'releases', c: 'else' }),
    );
    const found = [
      { meetingId: 'a', snippet: 'release, budget' },
      { meetingId: 'release', snippet: 'budget' },
      { meetingId: 'b', snippet: 'releases' },
    ];
    expect(searchMeetingDocs(db, 'release budget')).toEqual(found);
    // Two better hits lie outside these meetings and must not use up the limit of 1.
    const within = { meetingIds: ['b', 'c', 'gone'], limit: 1 } as const;
    expect(searchMeetingDocs(db, 'release budget', within)).toEqual(found.slice(2));
    await rebuildMeetingDocs(db, []);
    expect(searchMeetingDocs(db, 'release')).toEqual([]);
  });

  it('rebuilds only what changed, even if two callers ask at the same time, and everything for an empty index', async () => {
    const db = openDatabase(':memory:');
    const made: string[] = [];
    const docs = (changed = 'm1') =>
      Array.from({ length: 60 }, (_, n) => ({
        meetingId: asMeetingId(`m${n}`),
        madeFrom: `m${n}` === changed ? 'new' : 'old',
        makeDoc: () => `release ${made.push(`m${n}`)}`,
      }));
    await Promise.all([rebuildMeetingDocs(db, docs()), rebuildMeetingDocs(db, docs())]);
    expect(made.toSorted()).toEqual([...new Set(made)].toSorted());
    expect(searchMeetingDocs(db, 'release')).toHaveLength(60);
    made.length = 0;
    await rebuildMeetingDocs(db, docs('m7'));
    // "m1" is made again too: its source was "new" in the earlier calls and is "old" now.
    expect(made).toEqual(['m1', 'm7']);
    // The table meeting_docs still lists all 60 documents as current, so only the empty index
    // shows that they must be made again.
    db.exec('DELETE FROM doc_fts');
    await rebuildMeetingDocs(db, docs('m7'));
    expect(searchMeetingDocs(db, 'release')).toHaveLength(60);
  });
});
