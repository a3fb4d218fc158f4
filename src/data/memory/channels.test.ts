/*
 * Sends requests through a test router to the memory channels, which work on a real memory manager
 * in a temporary folder. The folder and the manager are new for each test, and `register` builds a
 * router with the options that the test needs. Since a user's memory is stored in that folder, an
 * empty folder proves that a request was refused before anything was opened. The first group
 * covers the channels that the manager itself answers, the second those that pass a request on to
 * a function from the options.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import type { AnswerFields, RequestChannel } from '../../bridge/contract.ts';
import { createTestRouter, type TestRouter } from '../../bridge/testRouter.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import { saveMeetingAnalysis } from './analysisStore.ts';
import { type MemoryIpcOptions, registerMemoryIpc } from './channels.ts';
import { createMemoryManager, type MemoryManager } from './memoryManager.ts';

let userDataDir: string;
let manager: MemoryManager;
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'memory-channels-'));
  manager = createMemoryManager({
    userDataDir,
    webAppUrl: 'http://127.0.0.1:1',
    account: { tokenFor: async () => undefined },
  });
});
afterEach(() => {
  // The manager stops first, so that it no longer works in the folder when that is deleted.
  manager.stopAll();
  rmSync(userDataDir, { recursive: true, force: true });
});

/**
 * Development is the default, so that the debug channel exists. Without further options,
 * enrichment and migration are unavailable.
 */
const register = (options: Partial<MemoryIpcOptions> = {}): TestRouter => {
  const router = createTestRouter();
  registerMemoryIpc(router, { manager, isDev: true, ...options });
  return router;
};

/**
 * These channels answer every failure with the same text, "read failed"; the other channels treat
 * failures differently.
 */
const READS = ['projectMemory:get', 'meetings:list', 'meetings:getAnalysis'] as const;
const CHANNELS: readonly RequestChannel[] = [
  ...READS,
  'memory:status',
  'memory:enrichMeeting',
  'memory:migrateProjectMemory',
  'memory:debugAppend',
  'transcript:append',
];

describe('the memory channels', () => {
  it('refuse a request that names no user, and open nothing for it', async () => {
    // Both functions must be given here. Without them their channels answer "not available" before
    // they look at the user.
    const router = register({ enrichMeeting: vi.fn(), migrateProjectMemory: vi.fn() });
    for (const channel of CHANNELS) {
      for (const input of [undefined, {}, { userId: '' }, { userId: 7 }]) {
        expect(await router.request(channel, input)).toEqual({
          ok: false,
          error: 'userId required',
        });
      }
    }
    const needMeeting = ['meetings:getAnalysis', 'memory:enrichMeeting', 'transcript:append'];
    for (const channel of needMeeting as RequestChannel[]) {
      expect(await router.request(channel, { userId: 'u', meetingId: '' })).toEqual({
        ok: false,
        error: 'meetingId required',
      });
    }
    // This also covers the requests that named user `u` but no meeting, because the meeting is
    // checked before the user's memory is opened.
    expect(readdirSync(userDataDir)).toEqual([]);
  });

  it('report a placeholder for a user differently from a failure of the disk, where the page distinguishes them', async () => {
    const router = register();
    // This id isn't empty, so it passes the check for a missing user and is refused only when the
    // memory is opened.
    const input = { userId: '<userId>', meetingId: 'm' };
    for (const channel of READS) {
      expect(await router.request(channel, input)).toEqual({ ok: false, error: 'read failed' });
    }
    // This channel passes on the message of the error itself.
    expect(await router.request('transcript:append', input)).toEqual({
      ok: false,
      error: expect.stringContaining('[partitionGuard] Placeholder') as string,
    });
    // The status handler catches nothing, so the request is rejected instead of answered with a
    // refusal.
    await expect(router.request('memory:status', input)).rejects.toThrow('[partitionGuard]');
    expect(readdirSync(userDataDir)).toEqual([]);
  });

  it('store what the page transcribed, and count everything that it sent', async () => {
    const router = register();
    const segment = { text: 'hello', timestamp: '2026-01-01T10:00:00.000Z', isFinal: true };
    const append = (segments: unknown) =>
      router.request('transcript:append', { userId: 'u', meetingId: 'm', segments });
    // The count is the length of the list that was sent, 3. Only 2 are stored: the entry without
    // text is dropped, while the repeated one is kept as a second segment.
    expect(await append([segment, { timestamp: 'x' }, segment])).toEqual({ ok: true, count: 3 });
    // Anything but a list counts as an empty one, and isn't an error.
    expect(await append('no list')).toEqual({ ok: true, count: 0 });
    const { transcripts } = await manager.forUser('u');
    expect(await transcripts.getFinalSegments('m')).toHaveLength(2);
  });

  it('read the meetings of the user that the request names', async () => {
    const router = register();
    const { store } = await manager.forUser('u');
    const analysis = {
      summary: 'long',
      shortSummary: 'short',
      decisions: [{ decision: 'ship' }],
      actions: [],
      topics: [],
      openQuestions: [{ text: 'when?' }],
      nextSteps: [],
    };
    await saveMeetingAnalysis(store, 'u', 'm', analysis);
    const listed = (userId: UserId) => router.request('meetings:list', { userId });
    expect(await listed('u')).toMatchObject({
      ok: true,
      meetings: [{ meetingId: 'm', shortSummary: 'short', decisions: 1, openQuestions: 1 }],
    });
    // Another user gets an empty list from a memory of their own, not a refusal.
    expect(await listed('other')).toEqual({ ok: true, meetings: [] });
    const get = (meetingId: MeetingId) =>
      router.request('meetings:getAnalysis', { userId: 'u', meetingId });
    expect(await get('m')).toMatchObject({ ok: true, analysis: { meetingId: 'm', analysis } });
    // The field is left out, not set to false, when there is nothing to report.
    expect(await get('m')).not.toHaveProperty('isUnlearnt');
    expect(await get('other')).toEqual({ ok: true, analysis: null });
    // The additional argument marks the analysis as one from which project memory has yet to
    // learn, which the next request reports.
    await saveMeetingAnalysis(store, 'u', 'm', analysis, 'hash');
    expect(await get('m')).toMatchObject({ isUnlearnt: true });
    expect(await router.request('projectMemory:get', { userId: 'u' })).toMatchObject({
      ok: true,
      data: { sections: { decisions: [] } },
    });
  });

  it('write and count a record only in development', async () => {
    const router = register();
    expect(await router.request('memory:debugAppend', { userId: 'u' })).toEqual({
      ok: true,
      id: expect.stringMatching(/^mem_/) as string,
      seq: 1,
      pushed: 0,
      failed: false,
    });
    const { store } = await manager.forUser('u');
    expect(store.readAll('debug')[0]?.payload).toMatchObject({ note: 'debug' });
    // Marks the debug record as synced, so that of the 2 records only the note appended next is
    // unsynced.
    store.markSynced(store.readAll().map(({ id }) => id));
    store.append({ recordType: 'note', userId: 'u' });
    // `toEqual` ignores properties that are undefined, here `repairedAt` of a file that was never
    // repaired.
    expect(await router.request('memory:status', { userId: 'u' })).toEqual({
      ok: true,
      total: 2,
      unsynced: 1,
    });
    // Outside development the channel isn't registered at all, so the router fails instead of the
    // handler refusing.
    await expect(
      register({ isDev: false }).request('memory:debugAppend', { userId: 'u' }),
    ).rejects.toThrow('No handler');
  });
});

const enriched = (entriesAdded: number) => ({
  ok: true as const,
  entriesAdded,
  diag: { stage: 'ok' } as AnswerFields<'memory:enrichMeeting'>['diag'],
});

describe('what the memory channels pass on', () => {
  const input = { userId: 'u', meetingId: 'm' };

  it('is refused while it has no handler, whatever the request says', async () => {
    // Neither request names a user. The answer is still "not available", since these replies don't
    // pass through the check for one.
    const router = register();
    expect(await router.request('memory:enrichMeeting')).toEqual({
      ok: false,
      error: 'enrichment not available',
    });
    expect(await router.request('memory:migrateProjectMemory')).toEqual({
      ok: false,
      error: 'migration not available',
    });
  });

  it('is a meeting with what the page knows about its calendar event', async () => {
    const enrichMeeting = vi.fn(async () => enriched(0));
    const router = register({ enrichMeeting });
    const known = { title: 'Sync', seriesMasterId: 's', startedAt: '2026-01-01' };
    await router.request('memory:enrichMeeting', { ...input, ...known, localUserName: 'Mira' });
    // A title that isn't text is dropped, but a null `seriesMasterId` is passed on as null, which
    // differs from not sending it.
    await router.request('memory:enrichMeeting', { ...input, title: 7, seriesMasterId: null });
    expect(enrichMeeting.mock.calls).toEqual([
      ['u', 'm', 'Mira', known],
      ['u', 'm', undefined, { seriesMasterId: null }],
    ]);
  });

  it.each([
    [enriched(2), 1],
    [enriched(0), 0],
    [{ ok: false, error: 'no google key' } as const, 0],
  ])('after the reply %j, reports new project memory %i times', async (reply, times) => {
    // The listener always fails, which must not change the reply. It is called once for 2 added
    // entries, and not at all for 0 or for a refusal.
    const onMemoryChanged = vi.fn(() => Promise.reject(new Error('not warmed')));
    const router = register({ enrichMeeting: async () => reply, onMemoryChanged });
    expect(await router.request('memory:enrichMeeting', input)).toEqual(reply);
    expect(onMemoryChanged).toHaveBeenCalledTimes(times);
  });

  it('reports its failures', async () => {
    // The text of this error must not appear in the replies, which are therefore compared with
    // fixed texts.
    const fail = () => Promise.reject(new Error('with a secret'));
    const router = register({ enrichMeeting: fail, migrateProjectMemory: fail });
    expect(await router.request('memory:enrichMeeting', input)).toEqual({
      ok: false,
      error: 'enrichment failed',
    });
    expect(await router.request('memory:migrateProjectMemory', input)).toEqual({
      ok: false,
      error: 'migration failed',
    });
  });
});
