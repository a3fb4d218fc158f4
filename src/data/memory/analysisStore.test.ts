/*
 * Checks how analyses of meetings are stored, read back singly and listed, with an in-memory
 * database for each test. Some tests add raw records or change rows with SQL to reach states that
 * `saveMeetingAnalysis` wouldn't produce. `listMeetings` remembers what it has read of a database,
 * so such a change has to come before the call that first reads the row.
 */
import { describe, expect, it } from 'vitest';

import { getMeetingAnalysis, listMeetings, saveMeetingAnalysis } from './analysisStore.ts';
import { openDatabase } from './database.ts';
import { createLocalStore } from './localStore.ts';
import type { MeetingAnalysis } from './meetingAnalysis.ts';

const newStore = () => createLocalStore(openDatabase(':memory:'));
const analysis = (more: Partial<MeetingAnalysis> = {}): MeetingAnalysis => ({
  summary: 'We moved the release.',
  shortSummary: 'Release moved',
  decisions: [{ decision: 'Move it', affectsUser: true }],
  actions: [{ action: 'Tell sales', owner: 'Ana' }],
  topics: [{ name: 'Release' }],
  openQuestions: [{ text: 'Who tells them?', affectsUser: false }],
  nextSteps: [{ text: 'Mail', affectsUser: true }],
  ...more,
});

describe('analyses of meetings', () => {
  it('returns the analysis that was stored last, whatever the clock said', async () => {
    const store = newStore();
    expect([getMeetingAnalysis(store, 'a'), await listMeetings(store)]).toEqual([null, []]);
    await saveMeetingAnalysis(store, 'u', 'a', analysis({ summary: 'first' }));
    await saveMeetingAnalysis(store, 'u', 'b', analysis());
    await saveMeetingAnalysis(store, 'u', 'a', analysis());
    // The third record is the second analysis of `a`. Dated before the others, it would lose if
    // the time decided, but `seq` does. It also moves `a` ahead of `b` in the list.
    store.db.exec(`UPDATE memory_records SET created_at = '2020-01-01' WHERE seq = 3`);
    const newest = { meetingId: 'a', analysis: analysis(), createdAt: '2020-01-01' };
    expect(getMeetingAnalysis(store, 'a')).toEqual(newest);
    expect(await listMeetings(store)).toMatchObject([
      {
        meetingId: 'a',
        shortSummary: 'Release moved',
        decisions: 1,
        actions: 1,
        topics: 1,
        openQuestions: 1,
        createdAt: '2020-01-01',
      },
      { meetingId: 'b' },
    ]);
  });

  it('reads what earlier versions stored, and skips anything that isn’t an analysis', async () => {
    const store = newStore();
    const append = (payload: unknown, recordType = 'meeting_analysis') =>
      store.append({ recordType, userId: 'u', payload });
    // Here the questions are plain values instead of objects, `nextSteps` isn't a list, and there
    // is no `shortSummary`, so the list shows the first 140 of the summary's 300 characters.
    const older = { summary: 's'.repeat(300), openQuestions: ['Why?', 5], nextSteps: 'none' };
    append({ meetingId: 'old', analysis: older });
    // Each of these lacks a usable meeting id or an analysis that is an object; the last has both
    // members, but its id is a number.
    for (const payload of [null, 'text', { meetingId: 'old' }, { meetingId: 5, analysis: {} }]) {
      append(payload);
    }
    // Newer than the real analysis and for the same meeting, but of another record type, so it
    // mustn't win.
    append({ meetingId: 'old', analysis: analysis() }, 'project_memory_entry');
    await saveMeetingAnalysis(store, 'u', '   ', analysis());
    expect(getMeetingAnalysis(store, 'old')?.analysis).toEqual({
      summary: older.summary,
      openQuestions: [{ text: 'Why?' }, { text: '5' }],
      nextSteps: [],
    });
    expect(await listMeetings(store)).toMatchObject([
      { meetingId: 'old', shortSummary: 's'.repeat(140), decisions: 0, openQuestions: 2 },
    ]);
  });

  it('lists a meeting even if its summary is unusual, and includes everything stored after the first call', async () => {
    const store = newStore();
    // The cast gets past the types: neither summary is text, so the short one becomes empty and
    // the row stays in the list.
    const odd = { summary: 5, shortSummary: { text: 'x' } } as unknown as MeetingAnalysis;
    await saveMeetingAnalysis(store, 'u', 'odd', odd);
    await saveMeetingAnalysis(store, 'u', 'a', analysis());
    const listed = async () =>
      (await listMeetings(store)).map((row) => [row.meetingId, row.shortSummary]);
    expect(await listed()).toEqual([
      ['a', 'Release moved'],
      ['odd', ''],
    ]);
    // The list already exists by now, so this call reads only the new record, which replaces the
    // row of `odd` and puts it first.
    await saveMeetingAnalysis(store, 'u', 'odd', analysis({ shortSummary: 'Mended' }));
    expect(await listed()).toEqual([
      ['odd', 'Mended'],
      ['a', 'Release moved'],
    ]);
  });

  it('if a row is damaged, shows the other meetings and an earlier analysis', async () => {
    const store = newStore();
    for (const meeting of ['a', 'b', 'a'] as const) {
      await saveMeetingAnalysis(store, 'u', meeting, analysis());
    }
    // Cutting the payload to 40 characters breaks the JSON of the newest analysis of `a`. Its
    // first record then counts, which is older than that of `b`, so `b` comes first.
    store.db.exec(`UPDATE memory_records SET payload = substr(payload, 1, 40) WHERE seq = 3`);
    expect((await listMeetings(store)).map(({ meetingId }) => meetingId)).toEqual(['b', 'a']);
    expect(getMeetingAnalysis(store, 'a')).toMatchObject({ analysis: analysis() });
  });
});
