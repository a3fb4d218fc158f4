/*
 * Checks that a meeting's heard voices are kept per user and meeting, whether or not anyone is
 * recognised. Real sessions over an in-memory database are combined with a fake embedder, so a
 * window's audio reaches the meeting's voice list without a model. The last test uses the real
 * embedder with a finder that finds no model.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

import { type MemoryDb, openDatabase } from '../../data/memory/database.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import { type BackgroundEmbedder, createBackgroundEmbedder } from './backgroundEmbedder.ts';
import { createVoicePriorSessions } from './voicePriorSessions.ts';

const embedder: BackgroundEmbedder = {
  hasModel: () => true,
  load: () => true,
  // The first two samples serve as the voice vector. Empty audio yields null, so such a window
  // adds no voice.
  embed: async (samples) => (samples.length > 0 ? { vec: samples.slice(0, 2), samples } : null),
  stop: async () => {},
};
const speech = Float32Array.of(1, 0, 0, 0);

let db: MemoryDb;
beforeEach(() => {
  db = openDatabase(':memory:');
  vi.spyOn(console, 'log').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

it('all windows of a meeting share its voices until the user records again', async () => {
  const sessions = createVoicePriorSessions(async () => db, embedder);
  const secondsIn = (userId: UserId, meetingId: MeetingId) =>
    sessions.meetingVoicesFor(userId, meetingId)?.list()[0]?.seconds;
  // Each pass adds 4 samples at rate 2, which is 2 seconds, so user-1 reaches 4. One id is a
  // prefix of the other, to show that ending user-1's sessions spares user-10's.
  for (const userId of ['user-1', 'user-1', 'user-10'] as const) {
    const prior = await sessions.voicePriorFor(userId, 'm');
    // Nobody is enrolled, but voices are still heard.
    expect(await prior?.identify(speech, 2, { startMs: 5, endMs: 7 })).toBeNull();
    expect(await prior?.identify(new Float32Array(), 2)).toBeNull();
  }
  expect([secondsIn('user-1', 'm'), secondsIn('user-10', 'm')]).toEqual([4, 2]);
  expect(secondsIn('user-1', 'other')).toBeUndefined();
  sessions.endVoicePriorSessionsForUser('user-1');
  expect([secondsIn('user-1', 'm'), secondsIn('user-10', 'm')]).toEqual([undefined, 2]);
});

it('voices are still heard if the stored ones can’t be read', async () => {
  const sessions = createVoicePriorSessions(async () => db, embedder);
  const prior = await sessions.voicePriorFor('u', 'm');
  // The session exists by now, so the failure hits the lookup, which runs after the voice was
  // added.
  db.exec('DROP TABLE voiceprint_person');
  await expect(prior?.identify(speech, 2)).rejects.toThrow('no such table');
  expect(sessions.meetingVoicesFor('u', 'm')?.list()).toHaveLength(1);
});

it('the model is looked for only for a user with a memory, and missed only once', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const findModel = vi.fn(() => null);
  const sessions = createVoicePriorSessions(
    async (userId) => (userId === 'u' ? db : null),
    createBackgroundEmbedder(findModel),
  );
  const priors = [await sessions.voicePriorFor('', 'm'), await sessions.voicePriorFor('v', 'm')];
  expect(findModel).not.toHaveBeenCalled();
  priors.push(await sessions.voicePriorFor('u', 'm'), await sessions.voicePriorFor('u', 'm'));
  expect(priors).toEqual([undefined, undefined, undefined, undefined]);
  // Both calls for 'u' look for the model, but they warn just once between them.
  expect([findModel.mock.calls.length, warn.mock.calls.length]).toEqual([2, 1]);
});
