/*
 * Checks word search and in-order reading of transcripts against a real in-memory archive, mostly
 * by comparing the exact text returned. Each test calls transcripts for its own archive, adds
 * further meetings where it needs them, and searches through the same deps. The expected numbers
 * follow from the lines said and their times, so a change to the shared lines shifts counts in
 * several tests.
 */
import { expect, test } from 'vitest';

import { peopleOf } from './people.ts';
import { searchTranscriptImpl } from './searchTranscript.ts';
import { newTestArchive } from './testArchive.ts';

const HEAD = 'matching utterance(s). Cite the speaker and meeting when you answer.';

/**
 * Only 'sync' gets an analysis and a series title. 'today' has nothing but a transcript, so its
 * title has to be made from its date.
 */
async function transcripts() {
  const archive = newTestArchive();
  await archive.analyse('sync');
  await archive.inSeries('sync', 'Order sync', '2026-05-29T11:00:00.000Z');
  await archive.say('sync', '2026-05-29T11:00:00.000Z', [
    'Henrik Dahl: Who looks after the budget?',
    'Mira Solberg: I do.',
    'Ødegård: The budget is  fine',
    'No speaker: ',
    'budget',
  ]);
  await archive.say('today', '2026-06-02T11:00:00.000Z', ['Henrik: A new budget', 'Ana: Yes']);
  const search = (args: object) => searchTranscriptImpl({ ...args }, archive.deps);
  return { ...archive, search };
}

test('finds who said certain words, and what was said around them', async () => {
  const { search } = await transcripts();
  // The filter ignores case, also for Ø, and the two spaces in the stored utterance come out as
  // one.
  expect((await search({ query: 'budget', speaker: 'ØDEG' })).text).toBe(
    `1 ${HEAD}\n- [2026-05-29] Order sync — Ødegård: "The budget is fine" (meetingId: sync)`,
  );
  // The hit is the first line of its meeting, so only the neighbour after it is shown.
  expect((await search({ query: 'budget', meetingId: 'today', contextLines: 1 })).text).toBe(
    `1 ${HEAD}
- [2026-06-02] Meeting on 2026-06-02 (meetingId: today)
  » Henrik: "A new budget"
    Ana: "Yes"`,
  );
  // Each hit contains just one of the two words. The 9 is lowered to 5, which still spans this
  // short meeting, so each block marks its own hit once.
  const { text } = await search({ query: 'looks fine', contextLines: 9, dateTo: '2026-05-29' });
  expect(text.split('\n').filter((line) => line.includes('»'))).toHaveLength(2);
  expect(text).toContain('    Unknown: "budget"');
  expect((await search({ query: 'budget', dateFrom: '2026-05-30' })).resultCount).toBe(1);
  expect(await search({ query: 'kafka', speaker: 'Mira' })).toEqual({
    ok: true,
    resultCount: 0,
    text: 'No transcript lines by Mira matched "kafka". Try fewer keywords, a different speaker, or list_recent_meetings to check the meeting.',
  });
  // A blank query counts as none, and an offset alone isn't a scope.
  expect(await search({ query: ' ', speaker: '', offset: 3 })).toMatchObject({ ok: false });
});

test('a label that only one window gave a voice names nobody', async () => {
  const { search, say, deps } = await transcripts();
  await say('unnamed', '2026-06-03T11:00:00.000Z', ['A: We keep Kafka', 'Ana: Why?', 'A: No']);
  const { text } = await search({ meetingId: 'unnamed' });
  expect(text.match(/\w+: "/g)).toEqual(['Unknown: "', 'Ana: "', 'Unknown: "']);
  // The filter compares displayed names: "Ana" contains an "a", but the two lines labelled A are
  // shown as "Unknown" and don't match.
  expect((await search({ meetingId: 'unnamed', speaker: 'a' })).resultCount).toBe(1);
  expect(peopleOf(deps.db, 'unnamed', undefined)).toEqual(['Ana']);
});

test('finds a meeting’s lines, however often the same words are said elsewhere', async () => {
  const { search, say } = await transcripts();
  await say('other', '2026-06-03T11:00:00.000Z', Array<string>(400).fill('Ana: budget'));
  for (const scope of [{ meetingId: 'sync' }, { dateTo: '2026-05-31' }]) {
    expect(await search({ query: 'budget', ...scope })).toMatchObject({ resultCount: 3 });
  }
  const { text } = await search({ query: 'budget' });
  // 404 utterances contain the word, yet the total is 200, because the search itself returns no
  // more than that here.
  expect(text).toContain(`20 ${HEAD} Showing the top 20 of 200 by relevance — narrow with`);
  expect((await search({ query: 'budget', contextLines: 1 })).resultCount).toBe(8);
});

test('reads a speaker or a meeting in order, page by page', async () => {
  const { search, say } = await transcripts();
  const lines = Array.from({ length: 45 }, (_, n) => `Bea: line ${n} ${'x'.repeat(n * 10)}`);
  await say('long', '2026-05-01T11:00:00.000Z', lines);
  await say('later', '2026-05-01T11:01:05.000Z', ['Bea Lind: in between']);

  const first = await search({ speaker: 'bea', contextLines: 3 });
  expect(first.resultCount).toBe(20);
  const shown = first.text.split('\n');
  expect(shown[0]).toBe(`20 ${HEAD} Showing the first 20 of 46; pass offset: 20 for the next 20.`);
  expect(shown[8]).toContain('later');
  expect((await search({ meetingId: 'long', offset: 20 })).text).toContain(
    'Showing the first 20 of 45; pass offset: 40 for the next 5.',
  );
  const last = await search({ meetingId: 'long', offset: 44 });
  expect(/"(.*)"/.exec(last.text)?.[1]).toBe(`line 44 ${'x'.repeat(232)}…`);
  expect((await search({ meetingId: 'long', offset: 60 })).text).toBe(
    'The scope has 45 line(s) but offset 60 is past the end — the last page starts at offset 25.',
  );
  expect((await search({ speaker: 'Bea', dateFrom: '2026-05-02' })).text).toMatch(
    /^No transcript lines by Bea found in that scope\./,
  );
});
