/*
 * Checks a recorder that turns a meeting's audio, transcript, frames and video into a folder on
 * disk, by feeding it through its push methods and reading the result back with the corpus
 * loaders. The tests share a fresh root folder, a clock that moves only when a test moves it, and
 * a recorder built on both. They cover the order of writes that overlap, a restart that appends,
 * lines that arrive after the next meeting began, and ends that come early or fail. The last test
 * drives the same recorder through bridge requests instead of direct calls.
 */
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { beforeEach, expect, test, vi } from 'vitest';

import { createTestRouter } from '../../bridge/testRouter.ts';
import { loadCorpus } from '../../devTools/recordings/loadCorpus.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { registerCorpusRecorderIpc } from './channels.ts';
import { corpusPaths, readFrameBase64, readMeta, readTranscript } from './corpusBundle.ts';
import { type CorpusRecorder, createCorpusRecorder } from './corpusRecorder.ts';

/**
 * Months count from zero in `Date.UTC`, so 7 is August, and this is the 2026-08-10T09:00 that the
 * metadata must show.
 */
const T0 = Date.UTC(2026, 7, 10, 9);

let root: string;
let clock: number;
let recorder: CorpusRecorder;
beforeEach(() => {
  root = newTestFolder();
  clock = T0;
  // The recorder reads the clock through a closure, so a test can move time by assigning `clock`
  // after the recorder exists.
  recorder = createCorpusRecorder({ root, now: () => clock });
});

/**
 * Returns a tenth of a second. The second channel has the given loudness, and the first contains the
 * number.
 */
function piece(number: number, loudness = 0): Uint8Array {
  // The channels alternate: 3200 samples are 1600 per channel, which is 100 ms at 16,000 per
  // second, and 6400 bytes.
  const samples = Int16Array.from({ length: 3200 }, (_, at) => (at % 2 === 0 ? number : loudness));
  return new Uint8Array(samples.buffer);
}

test('a meeting becomes a bundle, with its audio in the order in which it arrived', async () => {
  const mic = { device: 'Headset', healthy: false, fault: 'guess' };
  expect(await recorder.start('mtg-1', { userId: 'u', mic })).toEqual({ ok: true });
  // The three pushes overlap on purpose: nothing waits for the first before the second is made, so
  // the order in the file depends on the recorder.
  await Promise.all([1, 2, 3].map((number) => recorder.pushAudio(piece(number, 16_384))));
  const { audioWav, dir } = corpusPaths('mtg-1', root);
  // Nobody else on the machine may listen to it.
  expect(statSync(dir).mode & 0o777).toBe(0o700);
  const file = readFileSync(audioWav);
  // The header must be right while the recording still runs. Three pieces of 6400 bytes are 19,200
  // bytes of samples after a header of 44. The size at offset 4 leaves out the first 8 bytes, so
  // it is 19,236, and the one at offset 40 counts the samples alone.
  expect([file.length, file.readUInt32LE(4), file.readUInt32LE(40)]).toEqual([
    44 + 19_200,
    19_236,
    19_200,
  ]);

  expect(recorder.pushTranscript({ text: ' ' })).toEqual({ ok: false, error: 'empty text' });
  // Speakers are numbered by first appearance, and the space after the first "Ana" must not make
  // her a second person. Mira speaks on channel 1 and the last line has no name, so both get null
  // instead of a number.
  const said = [
    ['Ana ', 0],
    ['Ben', 0],
    ['Ana', 0],
    ['Mira', 1],
    [undefined, 0],
  ] as const;
  for (const [speakerName, channel] of said) {
    // Times are stored relative to the start and as whole milliseconds: 150.4 after it becomes
    // 150.
    recorder.pushTranscript({ text: 'Yes.', speakerName, channel, absTsMs: clock + 150.4 });
  }
  const jpeg = Buffer.from('a picture').toString('base64');
  // The first frame is dated 5 ms before the start and must be stored at 0, not at a negative
  // time. Neither push is awaited until after the stop, which must not lose them.
  const frames = [recorder.pushFrame(jpeg, T0 - 5), recorder.pushFrame(jpeg, T0 + 250)];
  // Seven of ten windows have a frame, which gives 3 missing and a miss rate of 0.3.
  for (let n = 0; n < 10; n += 1) recorder.noteFrameSupply(n < 7);
  recorder.noteTileNames(['Ana', 'Ben']);
  await Promise.all([recorder.pushVideo(Buffer.from('web')), recorder.pushVideo(Buffer.from('m'))]);
  // The stop isn't awaited yet, because the session must count as over at once: audio pushed while
  // the files are being finished is refused.
  const stopped = recorder.stop();
  expect(recorder.isActive()).toBe(false);
  expect(await recorder.pushAudio(piece(4))).toEqual({ ok: false, error: 'no active session' });
  expect(await Promise.all(frames)).toEqual([
    { ok: true, seq: 0 },
    { ok: true, seq: 1 },
  ]);
  expect(await stopped).toEqual({ ok: true, meetingId: 'mtg-1' });
  expect(await recorder.stop()).toEqual({ ok: false, error: 'no active session' });

  const { meta, wav, transcript, frames: index, paths } = await loadCorpus('mtg-1', root);
  // The clock never moved in this test, so the 300 ms come from the audio, three pieces of 100 ms.
  // The page's verdict on the microphone gives way to the measured one, while the device name
  // stays. The constant 16,384 is half of full scale, hence an RMS of 0.5.
  expect(meta).toEqual({
    meetingId: 'mtg-1',
    userId: 'u',
    capturedAtIso: '2026-08-10T09:00:00.000Z',
    durationMs: 300,
    paceBucket: 'steady',
    meetingType: 'generic',
    videoBytes: 4,
    mic: { device: 'Headset', healthy: true, fault: 'ok', measuredRms: 0.5, voicedSeconds: 0.3 },
    frames: { windows: 10, withFrame: 7, missing: 3, missRate: 0.3 },
    tileNames: ['Ana', 'Ben'],
  });
  // Each piece fills 3200 interleaved samples, so these positions hold the first sample of each
  // piece, which carries its number.
  expect([0, 3200, 6400].map((at) => wav.samples[at])).toEqual([1, 2, 3]);
  expect(transcript.map(({ speaker, channel }) => [speaker, channel])).toEqual([
    [0, 0],
    [1, 0],
    [0, 0],
    [null, 1],
    [null, 0],
  ]);
  expect(transcript[0]).toEqual({
    tsMs: 150,
    channel: 0,
    speaker: 0,
    text: 'Yes.',
    isFinal: true,
    speakerName: 'Ana',
  });
  // A map compares by sequence number, so the test doesn't depend on the order of the lines in the
  // index.
  expect(new Map(index.map(({ seq, tsMs }) => [seq, tsMs]))).toEqual(
    new Map([
      [0, 0],
      [1, 250],
    ]),
  );
  expect(await readFrameBase64('mtg-1', 1, root)).toBe(jpeg);
  expect(readFileSync(paths.videoWebm, 'utf8')).toBe('webm');
});

test('a recording that is started again continues after what it contains', async () => {
  await recorder.start('mtg-1');
  await recorder.pushAudio(piece(1));
  await recorder.pushFrame('QUFB');
  await recorder.pushVideo(Buffer.from('first'));
  recorder.pushTranscript({ text: 'Before', speakerName: 'Ana' });
  // Another start finishes the current one.
  clock += 60_000;
  // The minute that passed doesn't count. What follows is placed after the 100 ms of audio already
  // there, so the new line and frame get 100, and numbering goes on with frame 1 and speaker 1.
  await recorder.start('mtg-1');
  await recorder.pushAudio(piece(2));
  await recorder.pushFrame('QkJC');
  await recorder.pushVideo(Buffer.from('second'));
  recorder.pushTranscript({ text: 'After', speakerName: 'Ben' });
  await recorder.stop();

  const { meta, wav, transcript, frames, paths } = await loadCorpus('mtg-1', root);
  expect([wav.samples[0], wav.samples[3200], meta.durationMs]).toEqual([1, 2, 200]);
  expect(transcript.map(({ text, tsMs, speaker }) => [text, tsMs, speaker])).toEqual([
    ['Before', 0, 0],
    ['After', 100, 1],
  ]);
  expect(frames.map(({ seq, tsMs }) => [seq, tsMs])).toEqual([
    [0, 0],
    [1, 100],
  ]);
  // The second video gets a file of its own, named after the 100 ms at which it begins, and isn't
  // appended to the first.
  expect(readdirSync(paths.dir).filter((name) => name.startsWith('video'))).toEqual([
    'video-100.webm',
    'video.webm',
  ]);
});

test('the last words of a meeting are in its own recording, even if the next one has started', async () => {
  const said = (text: string, windowStartMs: number) =>
    recorder.pushTranscript({ text, windowStartMs, absTsMs: windowStartMs + 40 });
  // The request takes a moment.
  clock += 700;
  // The clock is already 700 ms past the start of the meeting. Times count from `startedAt`, so
  // "Hello" is at 40 and not before the beginning.
  await recorder.start('first', { startedAt: T0 });
  await recorder.pushFrame('QUFB', T0 + 300);
  said('Hello', T0);
  clock = T0 + 9000;
  await recorder.start('second', { startedAt: T0 + 8500 });
  said('Morning', T0 + 8500);
  // Names and lines find their recording by time: T0 + 5000 lies before the second start at T0 +
  // 8500, so it belongs to the first, although that one has already been finished.
  recorder.noteTileNames(['Ana'], T0 + 5000);
  recorder.noteTileNames(['Ben'], T0 + 8500);
  said('Goodbye', T0 + 5000);
  // Belongs to a meeting that was never recorded.
  expect(said('Long ago', T0 - 90_000)).toMatchObject({ ok: false });
  await recorder.stop();

  const linesOf = async (id: string) =>
    (await readTranscript(id, root)).map(({ text, tsMs }) => [text, tsMs]);
  // `pushTranscript` returns without a promise, and stopping the second recording needn't wait for
  // writes to the first, so the test polls until the late line is there.
  await vi.waitFor(async () =>
    expect(await linesOf('first')).toEqual([
      ['Hello', 40],
      ['Goodbye', 5040],
    ]),
  );
  expect(await linesOf('second')).toEqual([['Morning', 40]]);
  await vi.waitFor(async () =>
    expect(await readMeta('first', root)).toMatchObject({ tileNames: ['Ana'] }),
  );
  expect(await readMeta('second', root)).toMatchObject({
    tileNames: ['Ben'],
    capturedAtIso: new Date(T0 + 8500).toISOString(),
  });
});

test('a silent microphone is reported as silent, and an unheard one as the page saw it', async () => {
  await recorder.start('quiet', { mic: { healthy: true } });
  // The loud value is in the first channel and the microphone's channel is all zeros, so this
  // fails if the wrong channel is measured.
  await recorder.pushAudio(piece(9_000));
  await recorder.stop();
  expect((await readMeta('quiet', root)).mic).toEqual({
    healthy: false,
    fault: 'silent',
    measuredRms: 0,
    voicedSeconds: 0,
  });
  await recorder.start('empty', { mic: { healthy: true } });
  // Three bytes are less than one sample of both channels, which takes four. The push is accepted
  // but adds no audio, so nothing is measured and the page's own verdict stands.
  expect(await recorder.pushAudio(new Uint8Array(3))).toEqual({ ok: true });
  await recorder.stop();
  expect(await readMeta('empty', root)).toMatchObject({ durationMs: 0, mic: { healthy: true } });
});

// These names would lead to the root itself, its parent or a nested path. The refusal must come
// before a folder is made, so the root has to stay empty.
test.each(['', '..', '.', 'a/b', 'a\\b'])('%j names no bundle', async (name) => {
  expect(await recorder.start(name)).toMatchObject({ ok: false });
  expect([recorder.isActive(), readdirSync(root)]).toEqual([false, []]);
});

test('an end that arrives while the recording is still starting ends it', async () => {
  // The start is deliberately not awaited, so the stop arrives while it is pending. It must still
  // find the meeting and end it, or the recording would run on with nobody to stop it.
  const started = recorder.start('mtg-1');
  expect(await recorder.stop()).toEqual({ ok: true, meetingId: 'mtg-1' });
  await started;
  expect(recorder.isActive()).toBe(false);
});

test('a recording that can’t be finished is reported, and the next one starts', async () => {
  const error = vi.spyOn(console, 'error').mockReturnValue();
  await recorder.start('gone');
  rmSync(join(root, 'gone'), { recursive: true });
  // A plain file now stands where the folder was, so writes below it fail with ENOTDIR, and
  // creating the folder again can't repair that.
  writeFileSync(join(root, 'gone'), '');
  await expect(recorder.pushFrame('QUFB')).rejects.toThrow('ENOTDIR');
  // Starting first finishes the broken recording. That failure goes to the console and not to the
  // caller, since the next meeting has nothing to do with it.
  expect(await recorder.start('next')).toEqual({ ok: true });
  expect(error.mock.calls[0]?.[0]).toMatch(/incomplete/);
  await recorder.stop();
  expect(await readTranscript('next', root)).toEqual([]);
  error.mockRestore();
});

test('the page records over the bridge, but only if recording is on', async () => {
  const router = createTestRouter();
  // The permission is asked for with each request, so changing this variable takes effect on
  // handlers that are already registered.
  let isScreenSeen = false;
  const options = { root, mayUseScreen: () => isScreenSeen };
  expect(registerCorpusRecorderIpc(router, options, { KELVO_BAKEOFF_RECORD: 'off' })).toBeNull();
  await expect(router.request('corpus:stop')).rejects.toThrow('No handler');

  // An empty environment leaves recording on: it takes an explicit word such as "off" to disable
  // it.
  registerCorpusRecorderIpc(router, options, {});
  await router.request('corpus:start', { meetingId: 'mtg-1', meta: { notes: 7 } });
  const audio = piece(5);
  // The same 6400 bytes arrive in three shapes. Each must be read as raw bytes: copying the
  // `Int16Array` element by element would cut samples to one byte and miss the 9600 expected
  // below.
  for (const pcm of [audio, audio.buffer, new Int16Array(audio.buffer)]) {
    expect(await router.request('corpus:audio', { pcm })).toEqual({ ok: true });
  }
  expect(await router.request('corpus:audio')).toEqual({ ok: false, error: 'pcm required' });
  const unseen = { ok: false, error: 'recording the screen is not allowed' };
  expect(await router.request('corpus:video', { chunk: audio })).toEqual(unseen);
  expect(await router.request('corpus:frame', { base64: 'QUFB' })).toEqual(unseen);
  isScreenSeen = true;
  expect(await router.request('corpus:video', {})).toEqual({ ok: false, error: 'chunk required' });
  expect(await router.request('corpus:frame', 5)).toEqual({ ok: false, error: 'base64 required' });
  // Fields of the wrong type don't cost the line: the text "1" isn't taken as a channel, so it
  // falls back to 0, and the unusable time is passed over.
  await router.request('corpus:transcript', { text: 'Yes', channel: '1', tsMs: 'now' });
  await router.request('corpus:stop');
  const { wav, transcript } = await loadCorpus('mtg-1', root);
  expect(wav.samples).toHaveLength(9600);
  expect(transcript).toMatchObject([{ text: 'Yes', channel: 0 }]);
});
