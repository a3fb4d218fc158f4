/*
 * Follows a voice through the whole program: audio is fused into lines, its voices are grouped and
 * named through the router, and the stored voiceprint then corrects the names in a later meeting.
 * The embedder and the folder are shared by all tests, while `start` builds a new manager, new
 * sessions and a new router. Calling it again after `manager.stopAll()` therefore acts as a
 * restart with the same files on disk.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';

import { readRecording } from '../../../standins/sampleMeeting/recording.ts';
import { SCRIPT } from '../../../standins/sampleMeeting/script.ts';
import { createTestRouter, type TestRouter } from '../../bridge/testRouter.ts';
import { createMemoryManager, type MemoryManager } from '../../data/memory/memoryManager.ts';
import { encodeWav } from '../../shared/encodeWav.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import { readWav } from '../asr/audio/wav.ts';
import { fusePerceptionWindow } from '../asr/perception/fusedWindow.ts';
import { identifyWindowVoices } from '../asr/perception/windowVoices.ts';
import type { BackgroundEmbedder } from './backgroundEmbedder.ts';
import { registerVoiceprintIpc } from './channels.ts';
import { voiceprintDbFor } from './memoryAccess.ts';
import { testBackgroundEmbedder } from './testEmbedderThread.ts';
import { tone, writeSpeakerModel } from './testSpeakerModel.ts';
import { createVoicePriorSessions, type VoicePriorSessions } from './voicePriorSessions.ts';

const RATE = 16_000;
/**
 * Every window starts at this same instant, so the meetings differ by id and not by time.
 */
const WINDOW_START_MS = 1_760_000_000_000;
const WINDOW_SECONDS = 30;
/**
 * The two voices are tones made from these values. They are far enough apart to become separate
 * voices, with ids 0 and 1, in the first test.
 */
const DORA = 300;
const MIKA = 2000;
const userId = 'u';

let folder: string;
let embedder: BackgroundEmbedder;
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'kelvo-voices-'));
  embedder = await testBackgroundEmbedder(folder, writeSpeakerModel(join(folder, 'model.onnx')));
});
afterAll(async () => {
  // Ends the thread before the folder with its model is deleted.
  await embedder.stop();
  rmSync(folder, { recursive: true });
});

let manager: MemoryManager;
let sessions: VoicePriorSessions;
let router: TestRouter;

/** Starts the program with what is on disk. */
function start(): void {
  const webAppUrl = 'http://127.0.0.1:9';
  manager = createMemoryManager({
    userDataDir: folder,
    webAppUrl,
    account: { tokenFor: async () => undefined },
  });
  // Sessions and handlers share this function, so that a name given through the router is in the
  // memory from which the next meeting's voices are recognised.
  const dbFor = (id: UserId) => voiceprintDbFor(manager, id);
  sessions = createVoicePriorSessions(dbFor, embedder);
  router = createTestRouter();
  registerVoiceprintIpc(router, { dbFor, voicesFor: sessions.meetingVoicesFor });
}
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  start();
});
afterEach(() => {
  manager.stopAll();
  vi.restoreAllMocks();
});

/** One window in which the far end speaks with this voice, and the model's names for its lines. */
async function listen(meetingId: MeetingId, voice: number, names: readonly string[]) {
  const far = tone(voice, WINDOW_SECONDS, RATE);
  // Two interleaved channels. The tone fills the even positions, channel 0, which is the far end;
  // channel 1 stays silent. Sample 1 of the tone lands at index 2.
  const samples = new Int16Array(far.length * 2);
  far.forEach((value, index) => (samples[index * 2] = value * 32_767));
  // Spreads the lines evenly over the window: three names start at 0, 10,000 and 20,000 ms.
  const utterances = names.map((speaker, index) => ({
    speaker,
    text: 'Let us look at the release.',
    isSelf: false,
    offsetMs: (index * WINDOW_SECONDS * 1000) / names.length,
  }));
  const result = await fusePerceptionWindow(
    {
      audioWavBase64: encodeWav({ samples, sampleRate: RATE, channels: 2 }).toString('base64'),
      windowStartMs: WINDOW_START_MS,
    },
    {
      // The model's answer is fixed, whatever the audio contains, so any change to a name comes
      // from the voices.
      generate: async () => JSON.stringify({ utterances, detect: { detected: false } }),
      voicePrior: await sessions.voicePriorFor(userId, meetingId),
    },
  );
  // Pairs the name that is shown with the one that was withheld, if any.
  return result.utterances.map(({ speaker, speakerRejected }) => [speaker, speakerRejected]);
}

it('a voice that was named in two meetings and confirmed withholds a wrong name in the next', async () => {
  for (const [meetingId, verdict] of [
    ['monday', 'pending_corroboration'],
    ['tuesday', 'awaiting_confirm'],
  ] as const) {
    // Until the engineer confirms the voice, the model decides.
    expect(await listen(meetingId, DORA, ['Mika Vance'])).toEqual([['Mika Vance', undefined]]);
    // The voice has id 0 because it is the first one heard in its meeting. The first naming waits
    // for a second meeting to agree, and the second waits for the user.
    const naming = { userId, meetingId, clusterId: 0, name: 'Dora Quill' };
    expect(await router.request('voiceprint:name', naming)).toEqual({ ok: true, verdict });
    sessions.endVoicePriorSessionsForUser(userId);
  }
  const confirmation = { userId, name: 'Dora Quill', decision: 'confirm' };
  expect(await router.request('voiceprint:resolve', confirmation)).toMatchObject({
    verdict: 'enrolled',
  });

  // After this, the confirmed voice can only come from disk.
  manager.stopAll();
  start();
  // Only the first name contradicts the voice and is withheld. "Dora" fits "Dora Quill", and
  // "Other-1" names nobody, so both stay.
  expect(await listen('wednesday', DORA, ['Mika Vance', 'Dora', 'Other-1'])).toEqual([
    ['', 'Mika Vance'],
    ['Dora', undefined],
    ['Other-1', undefined],
  ]);
  // A voice that doesn't match the confirmed one keeps the model's name. It becomes voice 1, which
  // isn't recognised and can be enrolled.
  expect(await listen('wednesday', MIKA, ['Mika Vance'])).toEqual([['Mika Vance', undefined]]);
  expect(
    await router.request('voiceprint:voices', { userId, meetingId: 'wednesday' }),
  ).toMatchObject({
    voices: [
      { id: 0, recognisedAs: 'Dora Quill' },
      { id: 1, enrollable: true },
    ],
  });
});

it('real speech produces one voice per person at the far end, and none for the engineer', async () => {
  // The script counts in seconds, the spans in milliseconds.
  const lines = SCRIPT.map(({ speaker, text, channel, from }) => {
    return { speaker, text, isZarn: channel === 1, tsMs: from * 1000 };
  });
  const prior = await sessions.voicePriorFor(userId, 'sample');
  await identifyWindowVoices(readWav(await readRecording()), lines, 0, 1, prior);
  const voices = sessions.meetingVoicesFor(userId, 'sample')?.list() ?? [];
  // Traces each span back to its speaker by its exact start. Two people merged into one voice
  // would give a list with two names, one person split in two would give an extra list, and a span
  // that starts with no line would show as undefined.
  const speakers = voices.map(({ samples }) => [
    ...new Set(samples.map(({ startMs }) => lines.find(({ tsMs }) => tsMs === startMs)?.speaker)),
  ]);
  expect(speakers).toEqual([['Henrik Dahl'], ['Callum Reid']]);
});
