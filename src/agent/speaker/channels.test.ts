/*
 * Sends requests through a test router to the voiceprint handlers, which work on an in-memory
 * database and the voices of one meeting. `hear` adds a turn to that meeting and `enrol` puts a
 * confirmed person into the database, so each test sets up what was heard and who is known, then
 * checks the replies. Database, voices and router are made anew before each test.
 */
import { beforeEach, describe, expect, it } from 'vitest';

import { createTestRouter, type TestRouter } from '../../bridge/testRouter.ts';
import { type MemoryDb, openDatabase } from '../../data/memory/database.ts';
import { readWav } from '../asr/audio/wav.ts';
import { registerVoiceprintIpc } from './channels.ts';
import { createMeetingVoices, type MeetingVoices } from './meetingVoices.ts';
import { createVoiceprintStore } from './voiceprintStore.ts';

const RATE = 16_000;
const IN_MEETING = { userId: 'u', meetingId: 'm' };

let db: MemoryDb | null;
let voices: MeetingVoices;
let router: TestRouter;
beforeEach(() => {
  db = openDatabase(':memory:');
  voices = createMeetingVoices();
  router = createTestRouter();
  // The callbacks read `db` and `voices` at each request, so a test that reassigns one of them
  // changes what the handlers see without registering them again.
  registerVoiceprintIpc(router, {
    dbFor: async () => db,
    voicesFor: (userId, meetingId) => (userId === 'u' && meetingId === 'm' ? voices : undefined),
    attendeesFor: async () => ['Dora Quill', 'Mika Vance'],
    // Fails in every test: the list of voices must still arrive, with `heard` empty.
    speakersHeardIn: () => Promise.reject(new Error('unreadable')),
  });
});

/**
 * Returns a voice with this cosine similarity to the first direction; the rest of it points in another
 * one.
 */
function voiceAt(cos: number, other = 1): Float32Array {
  const vec = new Float32Array(192);
  vec[0] = cos;
  // Keeps the length at 1: for 0.5 the other part is about 0.866. `voiceAt(0)` and `voiceAt(0, 2)`
  // have a similarity of 0, so they count as two voices.
  vec[other] = Math.sqrt(1 - cos * cos);
  return vec;
}

function hear(vec: Float32Array, seconds: number, startMs: number): void {
  // A constant level, so that a played excerpt can be told from a pause by its sample values.
  const samples = new Float32Array(Math.round(seconds * RATE)).fill(0.5);
  const endMs = startMs + seconds * 1000;
  voices.add({ vec, seconds, startMs, endMs }, { samples, sampleRate: RATE });
}

/** Confirms the voice of the first direction. */
function enrol(name: string): void {
  if (!db) return;
  const store = createVoiceprintStore(db);
  // Two meetings, because one isn't enough: a confirmation after a single meeting is answered with
  // `pending_corroboration`, as a test below shows.
  for (const meetingId of ['x', 'y'] as const) {
    store.proposeEnrolment({ userId: 'u', name, meetingId, vec: voiceAt(1), seconds: 30 });
  }
  store.confirmEnrolment('u', name);
}

describe('the voices of a meeting', () => {
  it('are listed with what is known about them, and with names for the others', async () => {
    enrol('Dora');
    // These two turns are one voice: 22 + 10.06 = 32.06 seconds, listed as 32.1, with the longer
    // turn as its sample.
    hear(voiceAt(0), 22, 1000);
    hear(voiceAt(0), 10.06, 30_000);
    // Another voice, 0.1 seconds short of the 21.5 that enrolment needs.
    hear(voiceAt(0, 2), 21.4, 60_000);
    // Long enough, but at a similarity of 0.5 it is recognised as Dora and so isn't offered for
    // enrolment.
    hear(voiceAt(0.5, 3), 40, 90_000);
    const reply = await router.request('voiceprint:voices', IN_MEETING);
    const sample = (startMs: number, seconds: number) => ({
      startMs,
      endMs: startMs + seconds * 1000,
    });
    // The voices come longest first, while their ids follow the order in which they were heard.
    // The known `Dora` takes her label from the attendee `Dora Quill`, who therefore isn't offered
    // a second time.
    expect(reply).toEqual({
      ok: true,
      knownNames: ['Dora'],
      candidates: {
        known: [{ value: 'Dora', label: 'Dora Quill', continues: true }],
        attendees: [{ value: 'Mika Vance', label: 'Mika Vance', continues: false }],
        heard: [],
      },
      minSeconds: 21.5,
      voices: [
        {
          id: 2,
          seconds: 40,
          turns: 1,
          sample: sample(90_000, 40),
          enrollable: false,
          excerpts: 1,
          recognisedAs: 'Dora',
        },
        { id: 0, seconds: 32.1, turns: 2, sample: sample(1000, 22), enrollable: true, excerpts: 2 },
        {
          id: 1,
          seconds: 21.4,
          turns: 1,
          sample: sample(60_000, 21.4),
          enrollable: false,
          excerpts: 1,
        },
      ],
    });
  });

  it('are listed without a memory, and a meeting without voices has none', async () => {
    hear(voiceAt(1), 30, 0);
    // Without a database nobody is known, yet the voices themselves are still listed.
    db = null;
    expect(await router.request('voiceprint:voices', IN_MEETING)).toMatchObject({
      ok: true,
      knownNames: [],
      voices: [{ id: 0, enrollable: true }],
    });
    const other = await router.request('voiceprint:voices', { userId: 'u', meetingId: 'n' });
    expect(other).toMatchObject({ ok: true, voices: [] });
    expect(other).not.toHaveProperty('minSeconds');
  });

  it('can be played, with a pause between the excerpts', async () => {
    // Of each turn of 3 seconds 2.5 are played: 3 × 2.5 = 7.5 seconds. Two pauses of 0.25 seconds
    // make 8 seconds of audio.
    for (const startMs of [0, 10_000, 20_000]) hear(voiceAt(1), 3, startMs);
    const reply = await router.request('voiceprint:sample', { ...IN_MEETING, clusterId: 0 });
    expect(reply).toMatchObject({ ok: true, seconds: 7.5, startMs: 0, excerpts: 3 });
    const { wavBase64 } = reply as { wavBase64: string };
    const wav = readWav(Buffer.from(wavBase64, 'base64'));
    expect(wav).toMatchObject({ sampleRate: RATE, channels: 1, bitsPerSample: 16 });
    // 8 seconds at 16,000 per second are 128,000 samples; at two bytes each, with a header of 44
    // bytes, that gives 256,044.
    expect([wav?.buf.length, wav?.samples.length]).toEqual([256_044, 128_000]);
    // The first excerpt ends at sample 39,999, the pause fills the next 4000 and the second
    // excerpt starts at 44,000. The level 0.5 becomes 16,384 in 16 bits.
    expect([39_999, 40_000, 43_999, 44_000, 127_999].map((at) => wav?.samples[at])).toEqual([
      16_384, 0, 0, 16_384, 16_384,
    ]);
  });
});

describe('a naming', () => {
  // The spaces around the name must be dropped: the steps below find it as `Dora Quill`.
  const asDora = { ...IN_MEETING, clusterId: 0, name: ' Dora Quill ' };

  it('counts once, however often it is sent, and can be withdrawn', async () => {
    hear(voiceAt(1), 30.4, 1000);
    const verdict = { ok: true, verdict: 'pending_corroboration' };
    expect(await router.request('voiceprint:name', asDora)).toEqual(verdict);
    expect(await router.request('voiceprint:name', asDora)).toEqual(verdict);
    const decision = { userId: 'u', name: 'Dora Quill', decision: 'confirm' };
    expect(await router.request('voiceprint:resolve', decision)).toEqual(verdict);
    // Still 30.4 seconds and not 60.8, although the naming was sent twice.
    expect(db && createVoiceprintStore(db).meetingMass('u', 'Dora Quill', 'm')).toBe(30.4);

    const asMika = { ...asDora, name: 'Mika' };
    // The voice is right but the name isn't the one it was given, so nothing is removed.
    expect(await router.request('voiceprint:unname', asMika)).toEqual({ ok: true, removed: false });
    expect(await router.request('voiceprint:unname', asDora)).toEqual({ ok: true, removed: true });
    // The withdrawal left nothing of this meeting to forget.
    const forgotten = await router.request('voiceprint:forgetMeeting', IN_MEETING);
    expect(forgotten).toEqual({ ok: true, forgotten: [] });
  });

  it('can still be withdrawn after the program restarts', async () => {
    hear(voiceAt(1), 30.44, 1000);
    hear(voiceAt(0), 25, 60_000);
    await router.request('voiceprint:name', asDora);
    await router.request('voiceprint:name', { ...asDora, clusterId: 1, name: 'Mika Vance' });
    const named = [
      { id: 0, name: 'Dora Quill', seconds: 30.4 },
      { id: 1, name: 'Mika Vance', seconds: 25 },
    ];
    expect(await router.request('voiceprint:voices', IN_MEETING)).toMatchObject({ named });

    // Stands for a restart: the voices in memory are gone while the database stays, so the namings
    // must come from there.
    voices = createMeetingVoices();
    const later = (await router.request('voiceprint:voices', IN_MEETING)) as {
      named: { id: number; name: string }[];
    };
    expect(later).toMatchObject({ voices: [], named: [{ name: 'Dora Quill' }, {}] });
    // The id is taken from the latest list, since the voices that the earlier ids belonged to are
    // gone.
    const wrong = { ...IN_MEETING, clusterId: later.named[0]?.id, name: 'Dora Quill' };
    expect(await router.request('voiceprint:unname', wrong)).toEqual({ ok: true, removed: true });
    const unknown = { ok: false, error: 'unknown voice' };
    // A second withdrawal finds no such entry any more, which is an error and not `removed:
    // false`.
    expect(await router.request('voiceprint:unname', wrong)).toEqual(unknown);
    expect(await router.request('voiceprint:unname', asDora)).toEqual(unknown);
    const rest = await router.request('voiceprint:voices', IN_MEETING);
    expect(rest).toMatchObject({ named: [{ name: 'Mika Vance' }] });
  });

  it('is added to the list on which the engineer decides', async () => {
    enrol('Rob');
    hear(voiceAt(0.1), 30.4, 1000);
    await router.request('voiceprint:name', asDora);
    if (db) {
      // Proposed directly in the store, because the router knows the voices of meeting `m` only.
      // The second meeting adds another 30.4 seconds: 60.8, listed as 61.
      const other = { userId: 'u', name: 'Dora Quill', meetingId: 'n', vec: voiceAt(0.8) } as const;
      createVoiceprintStore(db).proposeEnrolment({ ...other, seconds: 30.4 });
    }
    const list = () => router.request('voiceprint:list', { userId: 'u' });
    const rob = { name: 'Rob', seconds: 60, meetings: 2, confirmedAt: expect.any(String) };
    const pending = {
      name: 'Dora Quill',
      seconds: 61,
      meetings: 2,
      proposedAt: expect.any(String),
    };
    // The two voices have a similarity of 0.1 × 0.8 + 0.995 × 0.6 ≈ 0.677. Each then has a cosine
    // of √((1 + 0.677) / 2) ≈ 0.92 to their mean direction, which is the agreement listed.
    expect(await list()).toEqual({
      ok: true,
      people: [rob],
      pending: [{ ...pending, agreement: 0.92 }],
    });
    const decide = (name: string, decision: string) =>
      router.request('voiceprint:resolve', { userId: 'u', name, decision });
    expect(await decide('Dora Quill', 'decline')).toEqual({ ok: true });
    expect(await decide('Rob', 'forget')).toEqual({ ok: true });
    expect(await list()).toEqual({ ok: true, people: [], pending: [] });
    // A refusal outlasts the entry: the name is off the list, yet a new naming is still declined.
    expect(await router.request('voiceprint:name', asDora)).toMatchObject({ verdict: 'declined' });
  });
});

// The rows also fix the order of the checks. There is no database in any of them, so an error
// other than the unavailable store was found before the store was needed.
it.each([
  ['voiceprint:voices', undefined, 'userId required'],
  ['voiceprint:voices', { userId: 'u' }, 'meetingId required'],
  ['voiceprint:sample', { ...IN_MEETING, clusterId: '0' }, 'clusterId required'],
  ['voiceprint:sample', { ...IN_MEETING, clusterId: 7 }, 'unknown voice'],
  ['voiceprint:sample', { ...IN_MEETING, clusterId: 0 }, 'no audio retained for this voice'],
  ['voiceprint:name', { ...IN_MEETING, clusterId: 0, name: ' ' }, 'name required'],
  [
    'voiceprint:name',
    { ...IN_MEETING, clusterId: 0, name: 'the one who asked' },
    "that does not look like a person's name",
  ],
  ['voiceprint:name', { ...IN_MEETING, clusterId: 7, name: 'Dora' }, 'unknown voice'],
  [
    'voiceprint:name',
    { ...IN_MEETING, clusterId: 0, name: 'Dora' },
    'voiceprint store unavailable',
  ],
  ['voiceprint:list', { userId: 'u' }, 'voiceprint store unavailable'],
  [
    'voiceprint:resolve',
    { userId: 'u', name: 'Dora', decision: 'rename' },
    'decision must be confirm, decline or forget',
  ],
] as const)('%s refuses %j: %s', async (channel, input, error) => {
  db = null;
  // Added without audio, so that voice 0 exists but can't be played; 7 is an id that no voice has.
  voices.add({ vec: voiceAt(1), seconds: 30, startMs: 0, endMs: 30_000 });
  expect(await router.request(channel, input)).toEqual({ ok: false, error });
});
