import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';

import { geminiAnswer, geminiBlocked, geminiFailures } from '../../../standins/models/gemini.ts';
import { llamaAnswer } from '../../../standins/models/llamaServer.ts';
import { type ModelStandins, startModelStandins } from '../../../standins/models/modelStandins.ts';
import { openaiTranscript } from '../../../standins/models/openai.ts';
import { DROP } from '../../../standins/models/scriptedServer.ts';
import { createTestRouter, type TestRouter } from '../../bridge/testRouter.ts';
import { createMemoryManager, type MemoryManager } from '../../data/memory/memoryManager.ts';
import { createCaptureDump } from '../../data/recording/captureDump.ts';
import { createFrameStore } from '../../data/recording/savedFrames.ts';
import { createDetectFrameCache } from '../../data/screen/detectFrameCache.ts';
import { encodeWav } from '../../shared/encodeWav.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { recordingOf } from './audio/testAudio.ts';
import { registerLiveAsrIpc } from './channels.ts';
import type { LiveAsrDeps } from './liveAsrDeps.ts';
import { createTranscriptKeeper, type TranscriptKeeper } from './window/transcriptKeeper.ts';

const START = Date.UTC(2026, 5, 2, 10);
const FRAME = Buffer.from([0xff, 0xd8, 0xff, 0xd9]).toString('base64');
/** The far end speaks for four seconds, then the engineer for three. */
const AUDIO = recordingOf([40, 1000, 0], [30, 0, 1000], [20, 0, 0]);
/**
 * The padded `selfName` is expected back trimmed, both as a speaker in replies and in the dump.
 */
const REQUEST = {
  requestId: 'window-1',
  userId: 'user',
  meetingId: 'meeting',
  audioWavBase64: AUDIO,
  frameJpegBase64: FRAME,
  frameAgeMs: 0,
  names: ['Ana Ruiz', 'v2'],
  windowStartMs: START,
  selfName: ' Sam Holt ',
  alreadySurfacedTitles: ['Rollback plan'],
};
const QUESTION = 'Sam, can we ship on Friday?';
/**
 * The second line contradicts the audio. It is credited to Ana at 4000 ms, where only the
 * engineer's channel of `AUDIO` has sound, so the handler has to overrule the model here.
 */
const ANSWER = {
  tileNames: ['Ana Ruiz', 'Sam Holt'],
  utterances: [
    { speaker: 'Ana Ruiz', text: QUESTION, isSelf: false, offsetMs: 0 },
    { speaker: 'Ana Ruiz', text: 'Yes, once the tests pass.', isSelf: false, offsetMs: 4000 },
  ],
  detect: { detected: false, topic: '', directedQuestion: QUESTION },
};

let models: ModelStandins;
let folder: string;
let memory: MemoryManager;
let router: TestRouter;
let keeper: TranscriptKeeper;
let events: TelemetryEvent[];

// The servers run for the whole file, because their addresses are stubbed into the environment
// only once. Tests that use the local server pass its address in `env` instead.
beforeAll(async () => {
  models = await startModelStandins();
  vi.stubEnv('GOOGLE_GEMINI_BASE_URL', models.google.url);
  vi.stubEnv('OPENAI_BASE_URL', `${models.openai.url}/v1`);
});
afterAll(() => models.close());

const VENDORS = ['google', 'openai', 'local'] as const;

// Resetting the servers keeps requests and unused answers of one test out of the next.
// `console.error` isn't silenced here, so a test that provokes a failure has to mock it itself.
beforeEach(() => {
  for (const vendor of VENDORS) models[vendor].reset();
  folder = newTestFolder();
  memory = createMemoryManager({
    userDataDir: folder,
    webAppUrl: 'http://127.0.0.1:1',
    account: { tokenFor: async () => undefined },
  });
  events = [];
  for (const level of ['log', 'warn'] as const) {
    vi.spyOn(console, level).mockImplementation(() => undefined);
  }
  // Has to come last, since the handlers get their memory from the variable set above.
  router = register();
});
afterEach(() => {
  memory.stopAll();
  vi.restoreAllMocks();
});

/**
 * Stands for a program start: handlers and keeper are new, while `memory` and `folder` stay.
 * `more` is spread last and replaces whole properties, so a test that passes its own `env` loses
 * KELVO_CAPTURE_DUMP=0 and thereby turns the dump on, unless it repeats that setting.
 */
function register(more: Partial<LiveAsrDeps> = {}): TestRouter {
  const made = createTestRouter();
  keeper = createTranscriptKeeper();
  registerLiveAsrIpc(made, {
    telemetry: { emit: async (event) => void events.push(event) },
    emitCaptureSession: () => undefined,
    keyStore: { get: (service) => (service === 'google' ? 'key-of-the-test' : null) },
    // Looked up at each call, so the handlers see whatever `memory` holds at that moment.
    getMemory: () => memory,
    keeper,
    mayUseScreen: () => true,
    detectFrameCache: createDetectFrameCache(),
    frameStore: createFrameStore({ root: join(folder, 'frames'), enabled: false }),
    captureDump: createCaptureDump(join(folder, 'dump')),
    env: { KELVO_CAPTURE_DUMP: '0' },
    ...more,
  });
  return made;
}

const says = (answer: object) => geminiAnswer({ text: JSON.stringify(answer) });
/**
 * The text is the last part of a request, after any audio and frame. A negative index counts from
 * the latest request.
 */
const sentText = (index: number): string =>
  models.google.requests.at(index)?.json.contents[0].parts.at(-1).text;
/**
 * The final line break must go first, or the last piece would be empty and JSON.parse would throw.
 * A file that doesn't exist yet rejects, so callers that can't be sure of it retry with
 * `vi.waitFor`.
 */
const linesOf = async (file: string): Promise<Record<string, unknown>[]> =>
  (await readFile(join(folder, file), 'utf8'))
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line) as Record<string, unknown>);

describe('a live capture window', () => {
  it('lets a topic come up again if it was found too late for a card', async () => {
    const now = Date.now();
    // Returns the topics that the prompt listed as known. The prompt is written before its own
    // answer arrives, so the topic passed to one call can show up only in a later one.
    const knownAt = async (minute: number, topic = ''): Promise<string[]> => {
      models.google.script(says({ ...ANSWER, detect: { detected: true, topic } }));
      const windowStartMs = now + minute * 60_000;
      await router.request('live-asr:window', { ...REQUEST, windowStartMs });
      return sentText(-1).match(/Sharding|Caching/g) ?? [];
    };
    await knownAt(-9, 'Sharding');
    // Sharding was found in a window nine minutes old. A window 3.1 minutes old still gets it as
    // known, but one 2.6 minutes old doesn't, so the topic can be found again there.
    expect(await knownAt(-3.1)).toEqual(['Sharding']);
    // People are still discussing it, and this window is in time.
    expect(await knownAt(-2.6)).toEqual([]);
    expect(await knownAt(0, 'Caching')).toEqual([]);
    // Caching was found in a window that started just now, early enough for a card, so it stays
    // known even nine minutes on.
    expect(await knownAt(9)).toEqual(['Caching']);
  });

  it('returns named lines with a verdict, and is stored in the transcript', async () => {
    models.google.script(says(ANSWER));
    // The model said `detected: false` with an empty topic, yet the reply has a detection: the
    // directed question alone is enough, and it also serves as topic and trigger phrase. The
    // second line loses its name to `speakerRejected`, because at four seconds only the engineer's
    // channel is loud.
    expect(await router.request('live-asr:window', REQUEST)).toEqual({
      ok: true,
      utterances: [
        { speaker: 'Ana Ruiz', text: QUESTION, isZarn: false, tsMs: START },
        {
          speaker: '',
          speakerRejected: 'Ana Ruiz',
          text: 'Yes, once the tests pass.',
          isZarn: true,
          tsMs: START + 4000,
        },
      ],
      detect: {
        detected: true,
        topic: QUESTION,
        triggerPhrase: QUESTION,
        directedQuestion: QUESTION,
        materiality: 'high',
        affectsUser: true,
        windowStartMs: START,
      },
    });
    const { transcripts } = await memory.forUser('user');
    // The stored lines keep the same verdict: the engineer's line has the channel 'right' and no
    // name, and the other has no channel.
    expect(await transcripts.getFinalSegments('meeting')).toMatchObject([
      { text: QUESTION, speaker: 'Ana Ruiz', channel: null },
      { text: 'Yes, once the tests pass.', speaker: '', channel: 'right' },
    ]);
  });

  it('knows what was said earlier in the meeting, and leaves its records behind', async () => {
    // Made here rather than in `register`, so that the test can look into the cache afterwards.
    const detectFrameCache = createDetectFrameCache();
    const voicePrior = { identify: async () => null };
    router = register({
      env: {},
      detectFrameCache,
      frameStore: createFrameStore({ root: join(folder, 'frames'), enabled: true }),
      glossarySettings: { get: () => ['Tern'] },
      voicePriorFor: () => Promise.resolve(voicePrior),
    });
    models.google.script(says(ANSWER), says({ utterances: [], detect: { topic: 'Rollback' } }));
    await router.request('live-asr:window', REQUEST);
    const next = { ...REQUEST, requestId: 'window-2', windowStartMs: START + 9000 };
    // Only the second window lacks a frame. The cadence reason, the warning and the single stored
    // frame below all depend on that.
    await router.request('live-asr:window', { ...next, frameJpegBase64: undefined });

    expect(sentText(0)).not.toContain('Earlier in this meeting');
    // The line whose speaker was rejected returns to the next prompt as "Other", so the model
    // isn't told its own mistake as a fact.
    expect(sentText(1)).toContain(`Ana Ruiz: ${QUESTION}\nOther: Yes, once the tests pass.`);
    // Titles sent by the page and the topic found in the previous window end up in one list of
    // known topics.
    expect(sentText(1)).toContain(`- Rollback plan\n- ${QUESTION}`);
    expect(sentText(1)).toContain('Tern');
    expect(detectFrameCache.get(START)?.base64).toBe(FRAME);
    expect(events).toMatchObject([
      { kind: 'live_asr_window', meetingId: 'meeting', runId: 'window-1', fused: true },
      { kind: 'live_asr_window', runId: 'window-2', frameCadenceReason: 'no-frame' },
      { kind: 'detect_negative', runId: 'window-2', reason: 'echo_or_already_surfaced' },
    ]);
    // Telemetry must carry no words from the meeting: no name, no part of a question and no topic.
    expect(JSON.stringify(events)).not.toMatch(/Ana|Friday|Rollback/);
    expect(vi.mocked(console.log).mock.calls[0]).toEqual([
      '[voiceprint] window prior=ON utts=2 asked=1 opinions=0 overGate=0 hedged=0 skippedNearEnd=0 roster=1 topCos=-  (COLD START — embedding fine, nobody enrolled yet)',
    ]);
    expect(vi.mocked(console.warn).mock.calls).toEqual([
      [expect.stringContaining('went to the model with NO frame (1/2 frameless')],
    ]);
    // The reply doesn't wait for the files, so they are read until they are complete. Sorting by
    // window is stable, so within a window 'raw' must still have been written before 'final'.
    await vi.waitFor(async () => {
      const rows = await linesOf('dump/meeting.jsonl');
      expect(
        rows.toSorted((a, b) => Number(a.windowStartMs) - Number(b.windowStartMs)),
      ).toMatchObject([
        { windowStartMs: START, phase: 'raw', frameJpegBase64: FRAME, audioWavBase64: AUDIO },
        { windowStartMs: START, phase: 'final', geminiDetect: { detected: true } },
        { phase: 'raw', terms: ['Tern'], selfName: 'Sam Holt' },
        { phase: 'final', detectNegative: { topicConsidered: 'Rollback' } },
      ]);
      // One row for two windows, since the second had no frame to store.
      expect(await linesOf('frames/meeting/index.jsonl')).toMatchObject([{ tsMs: START }]);
    });
  });

  it("leaves a new meeting's records alone when the previous meeting's last answer arrives late", async () => {
    const frameStore = createFrameStore({ root: join(folder, 'frames'), enabled: true });
    const recorder = { pushTranscript: vi.fn(), noteFrameSupply: vi.fn(), noteTileNames: vi.fn() };
    router = register({ frameStore, getCorpusRecorder: () => recorder });
    let answerLate = (): void => undefined;
    // The executor runs at once, so `answerLate` already holds the real resolver when the script
    // below is set up.
    const lateAnswer = new Promise<void>((resolve) => (answerLate = resolve));
    models.google.script(() => lateAnswer.then(() => says(ANSWER)), says(ANSWER));
    const late = router.request('live-asr:window', REQUEST);
    // The first request must have reached the server before the second is sent. Otherwise the new
    // meeting could get the held answer, and the test would wait for itself.
    await vi.waitFor(() => expect(models.google.requests).toHaveLength(1));
    await router.request('live-asr:window', { ...REQUEST, meetingId: 'next' });
    answerLate();
    await late;
    // Names no meeting, so the frame goes to whichever one the store holds as current. If the late
    // answer had switched it back, 'gather' would turn up under 'meeting'.
    await frameStore.persist('gather', FRAME, 7);
    const sources = async (meeting: string) =>
      (await linesOf(`frames/${meeting}/index.jsonl`)).map(({ source }) => source);
    expect([await sources('meeting'), await sources('next')]).toEqual([
      ['detect'],
      ['detect', 'gather'],
    ]);
    // Both windows would report the same names and time, so the single call shows that one of
    // them, though answered, reported nothing.
    expect(recorder.noteTileNames.mock.calls).toEqual([[ANSWER.tileNames, START]]);
  });

  // The tokens of a useless answer were still spent and have to appear in the telemetry.
  const usage = { input: 700 };
  it.each([
    ['broken', 'google', geminiAnswer({ text: '{"utterances": [{"spea', usage })],
    ['empty', 'anthropic', geminiAnswer({ usage })],
    ['wordy', 'anthropic', geminiAnswer({ text: 'I can hear nobody.', usage })],
  ] as const)(
    'does not treat a %s answer as silence with %s as the provider, unless nobody can be heard',
    async (_how, provider, answer) => {
      vi.spyOn(console, 'error').mockImplementation(() => undefined);
      router = register({ providerSettings: { get: () => provider } });
      models.google.script(answer, answer);
      // Level 100 lies between the two limits tested further down: too quiet for the fused path,
      // which needs 250, but loud enough for the plain one, which needs 32. So on the plain path
      // the same bad answer does arrive, and is then accepted as silence.
      const silence = { ...REQUEST, audioWavBase64: recordingOf([60, 100, 0]) };
      const lost = await router.request('live-asr:window', REQUEST);
      // `ok` stays true in the reply, and only `modelFailure` tells the page that speech was lost.
      // The telemetry event, in contrast, has `ok: false`.
      expect(lost).toEqual({ ok: true, utterances: [], modelFailure: 'ERROR' });
      // Nobody knows whether there was a topic in it.
      expect(events).toMatchObject([{ ok: false, errorCode: 'ASR_ERROR', inputTokens: 700 }]);
      expect(await router.request('live-asr:window', silence)).not.toHaveProperty('modelFailure');
      expect(events[1]).toMatchObject({ ok: true });
    },
  );

  it.each(['google', 'anthropic'] as const)(
    'goes to %s without its frame if the engineer forbids that while it waits for its names',
    async (provider) => {
      const detectFrameCache = createDetectFrameCache();
      const persist = vi.fn(() => Promise.resolve());
      const append = vi.fn(() => Promise.resolve());
      // Starts as allowed and is withdrawn by the seeder, at a point where the window already has
      // its frame but hasn't been sent. A permission read only at the start would let the frame
      // through.
      let mayUseScreen = true;
      router = register({
        env: {},
        providerSettings: { get: () => provider },
        mayUseScreen: () => mayUseScreen,
        attendeeSeeder: async () => {
          mayUseScreen = false;
          return [];
        },
        detectFrameCache,
        frameStore: { setMeeting: () => undefined, persist },
        captureDump: { append },
      });
      models.google.script(says(ANSWER));
      await router.request('live-asr:window', REQUEST);
      // The three ways by which a frame could leave the window: the model request, the dump and
      // the frame store.
      const left = [models.google.requests[0]?.json, append.mock.calls, persist.mock.calls];
      for (const each of left) expect(JSON.stringify(each)).not.toContain(FRAME);
      // Without this, the check above would also pass if nothing had been sent or dumped at all.
      expect(JSON.stringify(left)).toContain(AUDIO);
      expect(detectFrameCache.get(START)).toBeUndefined();
    },
  );

  it('is transcribed once, even if the page reloads and asks again', async () => {
    const again = { ...REQUEST, isAskedAgain: true };
    // The first window fails, so it has no lines that could answer the repeated request. The delay
    // of 50 ms keeps the next call open while the second repetition comes in.
    models.google.script(geminiFailures.invalidKey(), { ...says(ANSWER), delayMs: 50 });
    vi.spyOn(console, 'error').mockImplementation(() => undefined);
    await router.request('live-asr:window', REQUEST);
    const replies = [again, again].map((request) => router.request('live-asr:window', request));
    const [reply] = await Promise.all(replies);
    expect(reply).toMatchObject({ utterances: [{ text: QUESTION }, {}] });
    expect(await replies[1]).toEqual(reply);
    expect(await router.request('live-asr:window', again)).toEqual(reply);
    // One refused call and one successful call serve four requests: the two simultaneous
    // repetitions share a call, and the third gets its finished reply.
    expect(models.google.requests).toHaveLength(2);
    const { transcripts } = await memory.forUser('user');
    // Two lines, not four or six, so no repetition was stored again.
    expect(await transcripts.getFinalSegments('meeting')).toHaveLength(2);
  });

  it('is transcribed once, even if the program restarts before the page asks again', async () => {
    // Starts at exactly the time of the first window's second line. A search for stored lines by
    // time would find that line and wrongly take this window for answered.
    const next = { ...REQUEST, windowStartMs: START + 4000 };
    models.google.script(says(ANSWER), says(ANSWER));
    await router.request('live-asr:window', REQUEST);
    // The new keeper knows nothing of the first window, so the answer below can come only from the
    // memory. It has the lines, but no `detect`.
    router = register();
    const again = { ...REQUEST, isAskedAgain: true };
    expect(await router.request('live-asr:window', again)).toEqual({
      ok: true,
      utterances: [
        { speaker: 'Ana Ruiz', text: QUESTION, isZarn: false, tsMs: START },
        expect.objectContaining({ tsMs: START + 4000 }),
      ],
    });
    // A line of the previous window is not an answer.
    await router.request('live-asr:window', { ...next, isAskedAgain: true });
    // One call for the first window and one for the next; the repetition after the restart cost
    // none.
    expect(models.google.requests).toHaveLength(2);
    const { transcripts } = await memory.forUser('user');
    expect(await transcripts.getFinalSegments('meeting')).toHaveLength(4);
  });

  it('gives the engineer their name if the vendor only separates voices', async () => {
    router = register({
      keyStore: { get: () => 'key-of-the-test' },
      providerSettings: { get: () => 'openai' },
    });
    // Times are in seconds here. Voice A at 0 to 2 falls into the far end's part of `AUDIO`, and
    // voice B at 4 to 6 into the engineer's, which is how B gets the name.
    const said = (start: number, speaker: string) => ({
      start,
      end: start + 2,
      speaker,
      text: 'Yes.',
    });
    models.openai.script(openaiTranscript([said(0, 'A'), said(4, 'B')]));
    expect(await router.request('live-asr:window', REQUEST)).toMatchObject({
      utterances: [
        { speaker: 'A', isZarn: false },
        { speaker: 'Sam Holt', isZarn: true },
      ],
    });
  });

  // The number is the lowest level that goes to the vendor: 250 on the fused path and 32 on the
  // plain one, whichever vendor it is.
  it.each([
    ['google', 'fused', 250, {}],
    ['google', 'plain', 32, { KELVO_FUSED_PERCEPTION: '0' }],
    ['openai', 'plain', 32, {}],
    ['local', 'fused', 250, { KELVO_ASR_SERVICE: 'local' }],
    ['local', 'plain', 32, { KELVO_ASR_SERVICE: 'local', KELVO_FUSED_PERCEPTION: '0' }],
  ] as const)(
    'does not go to %s (%s) unless a tenth of a second is as loud as %d',
    async (vendor, _path, audible, env) => {
      const clear = vi.fn();
      router = register({
        keyStore: { get: () => 'key-of-the-test' },
        providerSettings: { get: () => (vendor === 'openai' ? 'openai' : 'google') },
        statusStore: { clear },
        env: { ...env, KELVO_LLAMA_SERVER_URL: models.local.url },
      });
      // One below the limit on both channels for 30 seconds, so neither length nor a second
      // channel may make up for the missing level.
      const quiet = audible - 1;
      const silence = recordingOf([300, quiet, quiet]);
      const reply = await router.request('live-asr:window', {
        ...REQUEST,
        audioWavBase64: silence,
      });
      expect(reply).toEqual({ ok: true, utterances: [], isSilent: true });
      expect(VENDORS.flatMap((each) => models[each].requests)).toEqual([]);
      // Silence says nothing about the key or the credit, because no call was made. A block shown
      // to the engineer must therefore stay.
      expect(clear).not.toHaveBeenCalled();
      expect(events).toMatchObject([
        {
          ok: true,
          utteranceCount: 0,
          model: 'none',
          estimatedCostUsd: 0,
          audioDurationMs: 30_000,
        },
      ]);

      // A single tenth of a second at the limit, in the middle of 30 silent seconds. An average
      // over the whole window would miss it.
      const word = recordingOf([150, 0, 0], [1, audible, 0], [149, 0, 0]);
      await router.request('live-asr:window', { ...REQUEST, audioWavBase64: word });
      expect(models[vendor].requests).toHaveLength(1);
      // A recording has all windows.
      await vi.waitFor(async () => {
        const rows = await linesOf('dump/meeting.jsonl');
        const kept = rows.map(({ phase, audioWavBase64 }) => [phase, audioWavBase64]);
        // A raw and a final row for each of the two windows. The length is checked separately,
        // because `arrayContaining` accepts extra rows.
        expect(kept).toHaveLength(4);
        expect(kept).toEqual(
          expect.arrayContaining(
            [silence, word].flatMap((of) => [
              ['raw', of],
              ['final', of],
            ]),
          ),
        );
      });
    },
  );

  it('shows the model the first frames in which somebody speaks, however long nobody did', async () => {
    router = register({
      env: {
        KELVO_CAPTURE_DUMP: '0',
        KELVO_ASR_FRAME_CADENCE: '1',
        KELVO_ASR_FRAME_FRONTLOAD: '1',
      },
    });
    // With a front-load of one frame, the first of these three windows would use it up if silent
    // windows counted.
    const silence = { ...REQUEST, audioWavBase64: recordingOf([60, 0, 0]) };
    for (let n = 0; n < 3; n += 1) await router.request('live-asr:window', silence);
    models.google.script(says(ANSWER));
    await router.request('live-asr:window', REQUEST);
    expect(models.google.requests).toHaveLength(1);
    expect(JSON.stringify(models.google.requests[0]?.json)).toContain(FRAME);
    // The events at 0 to 2 belong to the silent windows, so this is the first window with speech.
    expect(events.at(3)).toMatchObject({ frameCadenceReason: 'front-load' });
  });

  it('is silence if it is too short for a word, and no vendor hears it', async () => {
    // 98 samples on two channels are 49 frames, which last 49 ms at 1000 Hz. Unlike the longer
    // silences above, the reply carries no `isSilent`.
    const rest = encodeWav({ samples: new Int16Array(98), sampleRate: 1000, channels: 2 });
    const request = { ...REQUEST, audioWavBase64: rest.toString('base64') };
    expect(await router.request('live-asr:window', request)).toEqual({ ok: true, utterances: [] });
    expect(models.google.requests).toEqual([]);
  });

  it('waits for free space on a full disk, and is then stored completely', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => undefined);
    const { db, transcripts } = await memory.forUser('user');
    // The trigger makes each insert fail as a full disk would, while reading still works.
    db.exec(`CREATE TRIGGER full BEFORE INSERT ON transcript_segments
             BEGIN SELECT raise(ABORT, 'database or disk is full'); END`);
    const next = (at: number) =>
      router.request('live-asr:window', { ...REQUEST, windowStartMs: START + at });
    models.google.script(says(ANSWER), says(ANSWER), says(ANSWER), says(ANSWER));
    await next(0);
    expect(await next(30_000)).toMatchObject({ isMemoryBehind: true });
    const isBehind = () => router.request('live-asr:is-behind', { userId: 'user' });
    expect(await isBehind()).toEqual({ isBehind: true });
    // Two lines from each of the two windows wait, and they wait under their own meeting only.
    expect(keeper.waitingOf('user', 'meeting')).toHaveLength(4);
    expect(keeper.waitingOf('user', 'another')).toEqual([]);
    db.exec('DROP TRIGGER full');
    // This window may still report a backlog, as its reply isn't checked. The one after it must
    // not.
    await next(60_000);
    expect(await next(90_000)).not.toHaveProperty('isMemoryBehind');
    expect(await isBehind()).toEqual({ isBehind: false });
    expect(keeper.waitingOf('user', 'meeting')).toEqual([]);
    const stored = await transcripts.getFinalSegments('meeting');
    // All eight lines are there once each and in order: 0 and 4000 ms from the start of each
    // window. Lines that had waited must not end up behind newer ones.
    expect(stored.map(({ timestamp }) => Date.parse(timestamp) - START)).toEqual(
      [0, 30_000, 60_000, 90_000].flatMap((at) => [at, at + 4000]),
    );
  });

  it('keeps lines in order even if the model dates them years off or outside the valid range', async () => {
    // Written as text because JSON.stringify would turn the first offset into null. JSON.parse
    // reads 1e400 as Infinity.
    const answer = `{"utterances": [{"text": "One", "offsetMs": 1e400},
      {"text": "Two", "offsetMs": 2000}, {"text": "Three", "offsetMs": 1e15},
      {"text": "Four", "offsetMs": -1e12}, {"text": "Five", "offsetMs": 5000}]}`;
    models.google.script(geminiAnswer({ text: answer }));
    const reply = (await router.request('live-asr:window', REQUEST)) as {
      utterances: { tsMs: number }[];
    };
    // An impossible offset takes the time of the line before it, or the window's start if it is
    // the first: "Three" and "Four" fall back to the 2000 of "Two". "Five" keeps its own 5000, so
    // one bad value doesn't spoil the rest.
    expect(reply.utterances.map(({ tsMs }) => tsMs - START)).toEqual([0, 2000, 2000, 2000, 5000]);
    const { transcripts } = await memory.forUser('user');
    expect((await transcripts.getFinalSegments('meeting')).map(({ text }) => text)).toEqual([
      'One',
      'Two',
      'Three',
      'Four',
      'Five',
    ]);
  });

  it('works without a transcript, and says so once until storage works again', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    const { invalidKey } = geminiFailures;
    // Five answers for five windows. This works only as long as a failed call isn't retried within
    // its window, since a retry would use up the next answer.
    models.google.script(invalidKey(), invalidKey(), DROP, says(ANSWER), invalidKey());
    const replies = [];
    for (let n = 0; n < 5; n += 1) replies.push(await router.request('live-asr:window', REQUEST));
    const failed = (modelFailure: string) => ({ ok: true, utterances: [], modelFailure });
    expect(replies).toEqual([
      failed('AUTH'),
      failed('AUTH'),
      failed('NETWORK'),
      expect.objectContaining({ ok: true }),
      failed('AUTH'),
    ]);
    expect(replies[3]).not.toHaveProperty('modelFailure');
    const outage = '[live-asr] windows are not being transcribed:';
    // Only a change is logged: the second AUTH is silent, NETWORK is new, and the last AUTH is
    // logged again because a success came in between.
    expect(log.mock.calls).toEqual([[`${outage} AUTH`], [`${outage} NETWORK`], [`${outage} AUTH`]]);
  });

  it('lifts the block after a refused key or missing credit as soon as a call succeeds', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => undefined);
    const clear = vi.fn();
    router = register({ statusStore: { clear } });
    models.google.script(geminiFailures.outOfCredits(), says(ANSWER));
    await router.request('live-asr:window', REQUEST);
    // The failed call must not lift the block that it has just given a reason for.
    expect(clear).not.toHaveBeenCalled();
    await router.request('live-asr:window', REQUEST);
    expect(clear.mock.calls).toEqual([['google']]);
  });

  const plain = { KELVO_FUSED_PERCEPTION: '0' };
  it.each([
    ['the plain service', 'google', 'google', plain],
    ['OpenAI', 'openai', 'openai', {}],
    ['the local server', 'google', 'local', { ...plain, KELVO_ASR_SERVICE: 'local' }],
  ] as const)(
    'distinguishes silence from an outage of %s',
    async (_name, provider, vendor, env) => {
      vi.spyOn(console, 'error').mockImplementation(() => undefined);
      router = register({
        keyStore: { get: () => 'key-of-the-test' },
        providerSettings: { get: () => provider },
        env: { ...env, KELVO_CAPTURE_DUMP: '0', KELVO_LLAMA_SERVER_URL: models.local.url },
      });
      // Each service has its own form of "nothing was said": an empty list of utterances, an empty
      // transcript, or text consisting of a space.
      const silence = {
        google: says({ utterances: [] }),
        openai: openaiTranscript([]),
        local: llamaAnswer({ text: ' ' }),
      };
      // The same loud audio is used both times, so only the answer can make the difference between
      // an outage and silence.
      models[vendor].script(DROP, silence[vendor]);
      const replies = [];
      for (let n = 0; n < 2; n += 1) replies.push(await router.request('live-asr:window', REQUEST));
      expect(replies).toEqual([
        { ok: true, utterances: [], modelFailure: 'NETWORK' },
        { ok: true, utterances: [] },
      ]);
    },
  );

  // JSON that breaks off in the middle of a line. In the test of broken answers, such text without
  // a special ending gives 'ERROR'; here the reported ending decides, and the failure is
  // 'REFUSED'.
  const half = '{"utterances": [{"speaker": "Ana", "text": "We';
  it.each([
    ['refused', 'google', geminiBlocked()],
    ['blocked', 'google', geminiAnswer({ ending: 'SAFETY' })],
    ['blocked midway', 'google', geminiAnswer({ text: half, ending: 'RECITATION' })],
    ['too long for the model', 'google', geminiAnswer({ text: half, ending: 'MAX_TOKENS' })],
    ['too long for the local model', 'local', llamaAnswer({ text: half, ending: 'length' })],
  ] as const)('does not treat an answer that was %s as silence', async (_how, vendor, answer) => {
    vi.spyOn(console, 'error').mockImplementation(() => undefined);
    router = register({
      env: {
        KELVO_CAPTURE_DUMP: '0',
        KELVO_ASR_SERVICE: vendor === 'local' ? 'local' : '',
        KELVO_LLAMA_SERVER_URL: models.local.url,
      },
    });
    models[vendor].script(answer);
    expect(await router.request('live-asr:window', REQUEST)).toEqual({
      ok: true,
      utterances: [],
      modelFailure: 'REFUSED',
    });
  });

  it.each([
    [
      { KELVO_ASR_BACKEND: 'subprocess', KELVO_MTMD_BIN: '/nowhere' },
      'llama-mtmd-cli not found at "/nowhere"; set KELVO_MTMD_BIN to the llama.cpp mtmd executable.',
    ],
    [
      { KELVO_LLAMA_SERVER_URL: 'http://127.0.0.1:1' },
      'llama-server ASR: network: fetch failed; is the server of KELVO_LLAMA_SERVER_URL running?',
    ],
  ])('logs what this machine lacks with %j', async (env, message) => {
    // The log names the missing program or server and its setting, because a mere code wouldn't
    // tell the engineer what to repair.
    const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    const local = { KELVO_FUSED_PERCEPTION: '0', KELVO_ASR_SERVICE: 'local' };
    router = register({ env: { ...local, ...env, KELVO_CAPTURE_DUMP: '0' } });
    await router.request('live-asr:window', REQUEST);
    expect(log.mock.calls.flat()).toEqual([
      `[live-asr] windows are not being transcribed: ${message}`,
    ]);
  });

  it('is answered even if the memory, the calendar or the known voices fail', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    // Throws at once instead of returning a rejected promise, so a `.catch` on the result alone
    // wouldn't be enough for the callers.
    const fail = (): never => {
      throw new Error('closed');
    };
    router = register({
      getMemory: () => ({ forUser: fail }),
      attendeeSeeder: fail,
      voicePriorFor: fail,
      getCorpusRecorder: () => ({
        pushTranscript: fail,
        noteFrameSupply: fail,
        noteTileNames: fail,
      }),
      env: {},
      captureDump: { append: fail },
      frameStore: { setMeeting: () => undefined, persist: () => Promise.reject(new Error('full')) },
    });
    models.google.script(says(ANSWER), says(ANSWER));
    // Two windows meet the same failures, yet each message may appear only once in the log.
    for (const requestId of ['1', '2']) {
      const reply = await router.request('live-asr:window', { ...REQUEST, requestId });
      expect(reply).toMatchObject({ ok: true, utterances: [{ text: QUESTION }, {}] });
    }
    // Gives promises that nobody waits for, such as that of the frame store, time to settle before
    // the log is compared.
    await new Promise(setImmediate);
    expect(log.mock.calls.flat()).toEqual([
      '[KELVO Desktop] capture-dump append FAILED (corpus may be incomplete): closed',
      "[live-asr] transcript lines can't be saved: closed",
    ]);
  });

  const ERRORS = {
    google: 'live-asr:window needs a Gemini (Google) API key.',
    openai: 'live-asr:window needs an OpenAI API key.',
  };
  const LOCAL = { KELVO_ENABLE_LOCAL_INFERENCE: '1' };
  // The columns are the expected route or error, provider, mode, saved keys and environment. Mode
  // 'hybrid' leads to the local server only together with `LOCAL`, and otherwise to Google. A key
  // from the environment is as good as a saved one. For provider 'openai',
  // KELVO_FUSED_PERCEPTION=1 moves the window to Google if both keys exist, but the last row shows
  // that a Google key alone doesn't replace the missing OpenAI key.
  it.each([
    ['google fused', 'google', 'cloud', ['google'], {}],
    ['google fused', 'google', 'hybrid', ['google'], {}],
    ['google fused', 'google', 'cloud', [], { GOOGLE_API_KEY: 'key' }],
    ['google plain', 'google', 'cloud', ['google'], { KELVO_FUSED_PERCEPTION: '0' }],
    ['google plain', 'anthropic', 'cloud', ['google'], {}],
    ['openai plain', 'openai', 'cloud', ['openai'], {}],
    ['google fused', 'openai', 'cloud', ['openai', 'google'], { KELVO_FUSED_PERCEPTION: '1' }],
    ['local fused', 'google', 'hybrid', [], LOCAL],
    ['local plain', 'openai', 'local', [], { ...LOCAL, KELVO_FUSED_PERCEPTION: '0' }],
    [ERRORS.google, 'anthropic', 'cloud', ['openai'], { GOOGLE_API_KEY: '' }],
    [ERRORS.openai, 'openai', 'cloud', ['google'], { KELVO_FUSED_PERCEPTION: '1' }],
  ] as const)('uses %s for provider %s in mode %s with keys %j and %j', async (...route) => {
    const [expected, provider, mode, keys, env] = route;
    // Widened to strings, because `includes` on the literal types of the table wouldn't accept any
    // service name.
    const held: readonly string[] = keys;
    const stamped: unknown[] = [];
    router = register({
      keyStore: { get: (service) => (held.includes(service) ? 'key' : null) },
      providerSettings: { get: () => provider },
      inferenceModeSettings: { get: () => mode },
      emitCaptureSession: (meetingId) => stamped.push(meetingId),
      env: { ...env, KELVO_CAPTURE_DUMP: '0', KELVO_LLAMA_SERVER_URL: models.local.url },
    });
    const reply = await router.request('live-asr:window', REQUEST);
    // The path is recognised by the request itself: only the fused one asks for a
    // `directedQuestion`.
    const asked = VENDORS.flatMap((vendor) =>
      models[vendor].requests.map(
        ({ body }) => `${vendor} ${body.includes('directedQuestion') ? 'fused' : 'plain'}`,
      ),
    );
    // The error messages end with a full stop and the routes don't. Without a key, no vendor is
    // asked and no capture session is announced, but the telemetry still gets an event.
    if (expected.endsWith('.')) {
      expect([reply, asked, stamped]).toEqual([{ ok: false, error: expected }, [], []]);
      expect(events).toMatchObject([
        { runId: 'window-1', meetingId: 'meeting', ok: false, errorCode: 'NO_KEY', durationMs: 0 },
      ]);
    } else {
      expect([asked, stamped]).toEqual([[expected], ['meeting']]);
      expect(reply).toMatchObject({ ok: true });
      expect('detect' in (reply as object)).toBe(expected.endsWith('fused'));
    }
  });
});

describe('the probe for a question to the engineer', () => {
  const PROBE = { requestId: 'p', audioWavBase64: AUDIO, selfName: 'Sam', meetingId: 'meeting' };
  const unheard = { ok: false, calledOut: false };

  it('asks Gemini, and reports no call if that fails', async () => {
    router = register({ env: {} });
    // One good answer and one dropped connection. The third probe below needs no answer, because
    // its audio isn't a string and so never gets to Gemini.
    models.google.script(says({ calledOut: true, question: QUESTION }), DROP);
    expect(await router.request('live-asr:callout-probe', PROBE)).toEqual({
      ok: true,
      calledOut: true,
      question: QUESTION,
    });
    expect(models.google.requests[0]?.path).toContain('gemini-3.1-flash-lite');
    // An empty id is reported as 'callout'. The call fails, but the length of the audio is still
    // known: 40, 30 and 20 tenths of a second make 9000 ms.
    const noId = { ...PROBE, requestId: '' };
    expect(await router.request('live-asr:callout-probe', noId)).toEqual(unheard);
    expect(await router.request('live-asr:callout-probe', { audioWavBase64: 7 })).toEqual(unheard);
    expect(events).toMatchObject([
      { kind: 'callout_probe', runId: 'p', meetingId: 'meeting', ok: true, inputTokens: 0 },
      { runId: 'callout', ok: false, calledOut: false, audioDurationMs: 9000 },
      { ok: false, audioDurationMs: undefined },
    ]);
    expect(JSON.stringify(events)).not.toContain('Friday');
  });

  it('does not go to Gemini if nobody can have asked anything', async () => {
    // Adds one tenth of a second at the given levels, far end first, after 9.9 silent seconds.
    const probe = (...levels: number[]) => {
      const audioWavBase64 = recordingOf([99, 0, 0], [1, ...levels]);
      return router.request('live-asr:callout-probe', { ...PROBE, audioWavBase64 });
    };
    // Each channel has its own limit, 32 for the far end and 250 for the engineer's, and both are
    // missed by one. `ok` is true, because the audio was checked and the page needn't look for a
    // question in it.
    expect(await probe(31, 249)).toEqual({ ok: true, calledOut: false });
    expect(models.google.requests).toEqual([]);
    await probe(32, 0);
    await probe(0, 250);
    expect(models.google.requests).toHaveLength(2);
  });

  it.each([
    ['would hear what OpenAI transcribes', { providerSettings: { get: () => 'openai' } }],
    [
      'would hear what stays on this machine',
      {
        inferenceModeSettings: { get: () => 'hybrid' },
        env: { KELVO_ENABLE_LOCAL_INFERENCE: '1' },
      },
    ],
  ] as const)('does not ask a Google model that %s, and says so', async (_why, deps) => {
    router = register(deps);
    const reply = await router.request('live-asr:callout-probe', PROBE);
    expect(reply).toEqual({ ...unheard, mayListen: false });
    // Permission is checked before anything else, so not even a telemetry event is written.
    expect([models.google.requests, events]).toEqual([[], []]);
  });

  it('can be asked again once there is a key', async () => {
    router = register({ keyStore: { get: () => null } });
    // No `mayListen: false` here, in contrast to the test above: a missing key can be added at any
    // time, so the page isn't told to stop asking.
    expect(await router.request('live-asr:callout-probe', PROBE)).toEqual(unheard);
    expect(events).toMatchObject([{ kind: 'callout_probe', ok: false }]);
  });
});
