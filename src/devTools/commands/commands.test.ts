import { existsSync, readFileSync, rmSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';

import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';

import { type ModelStandins, startModelStandins } from '../../../standins/models/modelStandins.ts';
import { readRecording } from '../../../standins/sampleMeeting/recording.ts';
import { sampleMeetingAnswers } from '../../../standins/sampleMeeting/sampleMeetingAnswers.ts';
import { SCRIPT } from '../../../standins/sampleMeeting/script.ts';
import { createMemoryManager } from '../../data/memory/memoryManager.ts';
import { corpusPaths, readTranscript } from '../../data/recording/corpusBundle.ts';
import { createCorpusRecorder } from '../../data/recording/corpusRecorder.ts';
import { buildWavHeader } from '../../shared/encodeWav.ts';
import { runProgram } from '../../shared/runProgram.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { loadCorpus } from '../recordings/loadCorpus.ts';
import { runTool } from '../toolkit/testTool.ts';

// Runs the tools as their users do, on the recorded sample meeting.

const BUNDLE = 'mtg-sample';
let recording: Buffer;
let models: ModelStandins;
let home: string;
let root: string;

beforeAll(async () => {
  recording = await readRecording();
  // The answers are prepared from the same recording that beforeEach puts into the corpus, so
  // sound and expected text belong together.
  models = await startModelStandins({ prepared: [sampleMeetingAnswers(recording)], record: false });
});
afterAll(() => models.close());

beforeEach(async () => {
  home = newTestFolder();
  root = join(home, 'bakeoff-corpus');
  // A fixed clock dates the meeting. Months count from 0, so 7 is August: the recording starts on
  // 10 August 2026 at 09:00 UTC.
  const recorder = createCorpusRecorder({ root, now: () => Date.UTC(2026, 7, 10, 9) });
  await recorder.start(BUNDLE);
  // Skips the 44 bytes of the WAV header, because the recorder takes bare samples.
  await recorder.pushAudio(recording.subarray(44));
  // Later tests depend on this line: its text shows whether a transcript was replaced, and speaker
  // Mira on channel 0 is what the repair test moves.
  recorder.pushTranscript({ text: 'What was recorded', speakerName: 'Mira', channel: 0 });
  await recorder.stop();
});

const run = (tool: string, args: string, env: Record<string, string> = {}) =>
  runTool(
    tool,
    args,
    {
      GOOGLE_API_KEY: 'key-of-the-test',
      GOOGLE_GEMINI_BASE_URL: models.google.url,
      KELVO_CORPUS_ROOT: home,
      ...env,
    },
    root,
  );

test('a recording is transcribed again, and keeps its transcript if no model answers', async () => {
  const args = `--corpus ${BUNDLE} --root ${root}`;
  expect(await run('transcribeCorpus', args)).toMatchObject({ code: 0, stderr: '' });
  const file = join(corpusPaths(BUNDLE, root).dir, 'transcript-current.json');
  // Kept as raw text, because the end of the test compares the file with it character by
  // character.
  const written = readFileSync(file, 'utf8');
  const { utterances, stats } = JSON.parse(written) as {
    utterances: { text: string }[];
    stats: object;
  };
  expect(utterances.map(({ text }) => text).join(' ')).toBe(
    SCRIPT.map(({ text }) => text).join(' '),
  );
  expect(stats).toMatchObject({ windows: 4, okWindows: 4 });

  // Sends the tool to a local port where no model is expected to answer.
  const away = { GOOGLE_GEMINI_BASE_URL: 'http://127.0.0.1:9' };
  const failed = await run('transcribeCorpus', `${args} --windowMs 100000`, away);
  expect(failed).toMatchObject({
    code: 1,
    stderr: expect.stringMatching(/^\[transcribe\] failed: /),
  });
  expect(readFileSync(file, 'utf8')).toBe(written);
});

test('the transcript of a recording without sound is empty', async () => {
  const recorder = createCorpusRecorder({ root });
  for (const [name, seconds] of [
    ['nothing', 0],
    ['silence', 25],
  ] as const) {
    await recorder.start(name);
    // One second is 64,000 bytes: 16,000 samples × 2 channels × 2 bytes. A new Uint8Array is
    // filled with zeros, so 25 seconds are 1,600,000 bytes of silence, and 0 seconds are a
    // recording without samples.
    await recorder.pushAudio(new Uint8Array(seconds * 64_000));
    await recorder.stop();
    expect(await run('transcribeCorpus', `--corpus ${name}`)).toMatchObject({
      code: 0,
      stderr: '',
    });
    const file = join(corpusPaths(name, root).dir, 'transcript-current.json');
    expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ utterances: [] });
  }
});

test('a transcript is restored from the memory, and a mistyped meeting replaces nothing', async () => {
  const account = { tokenFor: async () => undefined };
  const manager = createMemoryManager({
    userDataDir: root,
    webAppUrl: 'http://127.0.0.1:9',
    account,
  });
  const { transcripts } = await manager.forUser('u');
  await transcripts.append('m1', [
    {
      text: 'From the memory',
      speaker: 'Ana',
      timestamp: '2026-08-10T09:00:01.000Z',
      isFinal: true,
    },
  ]);
  // Has to match the place where the memory manager keeps the store of user "u" below its data
  // folder.
  const db = join(root, 'memory', 'u', 'store.db');
  const args = `--root ${root} --corpus ${BUNDLE} --db ${db} --self Mira`;
  // Reads from disk at every call, so it sees what the last tool run left.
  const textNow = async () => (await readTranscript(BUNDLE, root)).map(({ text }) => text);

  // The order matters: the wrong meeting and the dry run come first, and the text must still be
  // the recorded one before the real run replaces it.
  expect(await run('backfillTranscript', `${args} --meeting m2`)).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('no transcript of meeting "m2"'),
  });
  expect(await run('backfillTranscript', `${args} --meeting m1 --dry`)).toMatchObject({ code: 0 });
  expect(await textNow()).toEqual(['What was recorded']);
  expect(await run('backfillTranscript', `${args} --meeting m1`)).toMatchObject({ code: 0 });
  expect(await textNow()).toEqual(['From the memory']);
});

test('a line changes sides only with --apply, and never without a name', async () => {
  const channel = async () => (await readTranscript(BUNDLE, root))[0]?.channel;
  // Without --apply, the tool reports what it would change, and the channel check further down
  // covers this run too.
  const dry = await run('repairSelfChannel', `--self Mira --all --root ${root}`);
  expect(dry).toMatchObject({ code: 0, stdout: expect.stringContaining('SELF  Mira') });
  expect(await run('repairSelfChannel', `--apply --all --root ${root}`)).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('usage:'),
  });
  // With each of these mistakes, the tool would work on its default folder, which is this one.
  for (const [typed, complaint] of [
    ['--rot copy', 'unknown: --rot copy'],
    ['copy', 'unknown: copy'],
    ['--root', '--root needs a value'],
  ]) {
    // The empty stdout shows that the tool refused before it listed any line, even though --apply
    // was typed.
    expect(await run('repairSelfChannel', `--self Mira --all ${typed} --apply`)).toMatchObject({
      code: 1,
      stdout: '',
      stderr: expect.stringContaining(complaint!),
    });
  }
  // Checks all the runs above at once: the dry one, the one without a name and the three mistyped
  // ones. Only then does a correct command move the line from 0 to 1.
  expect(await channel()).toBe(0);
  await run('repairSelfChannel', `--self Mira --corpus ${BUNDLE} --root ${root} --apply`);
  expect(await channel()).toBe(1);
});

test('each tool explains how it is used, and says what is missing', async () => {
  const help = await run('ingestVideo', '--help');
  expect(help).toMatchObject({ code: 0, stdout: expect.stringContaining('--capturedAt TIME') });
  // The corpus folder as PATH holds no programs, so ffprobe can't be found even on a machine that
  // has it.
  const lacking = await run('ingestVideo', `--video a.mp4 --id b --root ${root}`, { PATH: root });
  expect(lacking).toMatchObject({
    code: 1,
    stderr:
      "[ingest] failed: ffprobe is needed for this, but isn't installed (the package is ffmpeg).\n",
  });
});

test('a video never replaces a recorded meeting, and never leaves the corpus', async () => {
  // The file a.mp4 doesn't exist. That the complaints are about the id shows that the id is
  // checked before the video is read.
  const ingest = (id: string) => run('ingestVideo', `--video a.mp4 --id ${id} --root ${root}`);
  expect(await ingest(BUNDLE)).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('choose another --id'),
  });
  expect(await readTranscript(BUNDLE, root)).toHaveLength(1);
  expect(await ingest('../b')).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('--id must be a single path segment'),
  });
});

/**
 * Found out once, while the file loads. Any exit code but 0 selects the scripts.
 */
const hasFfmpeg = (await runProgram('ffmpeg', ['-version'], { timeoutMs: 300_000 })).code === 0;

test('a video becomes a bundle', async () => {
  const video = join(root, 'meeting.webm');
  const path = hasFfmpeg ? await makeVideo(video) : await standInForFfmpeg(video);
  const ingest = () => run('ingestVideo', `--video ${video} --id new --root ${root}`, path);
  expect(await ingest()).toMatchObject({ code: 0 });
  const { meta, wav, frames, transcript } = await loadCorpus('new', root);
  // The real encoder may miss 21 seconds by a little, hence the tolerance of 100 ms.
  expect(Math.abs((meta.durationMs ?? 0) - 21_000)).toBeLessThan(100);
  expect([wav.sampleRate, wav.channels, transcript]).toEqual([16_000, 2, []]);
  expect(frames.map(({ tsMs }) => tsMs)).toEqual([0, 10_000]);

  // A video that can't be read removes nothing.
  rmSync(video);
  expect(await ingest()).toMatchObject({ code: 1 });
  // The first run's bundle must outlive the failed second run with the same id.
  expect(existsSync(corpusPaths('new', root).audioWav)).toBe(true);
});

/** Makes a video of 21 seconds without a duration, like a browser's recording. */
async function makeVideo(file: string): Promise<Record<string, string>> {
  // The option -live 1 is what leaves the duration out of the file. The command is split at
  // spaces, so the file's path must not contain one.
  const made = await runProgram(
    'ffmpeg',
    `-f lavfi -i testsrc=s=160x120:r=1:d=21 -f lavfi -i sine=d=21 -c:v libvpx -cpu-used 8 -deadline realtime -c:a libopus -live 1 ${file}`.split(
      ' ',
    ),
    { timeoutMs: 300_000 },
  );
  expect(made.code).toBe(0);
  return {};
}

/** Where ffmpeg isn't installed, the video is only its sound, and scripts copy that. */
async function standInForFfmpeg(file: string): Promise<Record<string, string>> {
  // 21 seconds of silence, 1,344,000 bytes, which with its header is a WAV file in spite of the
  // name meeting.webm.
  const sound = Buffer.alloc(21 * 64_000);
  await writeFile(file, Buffer.concat([buildWavHeader(16_000, 2, sound.length), sound]));
  // The empty loop leaves the last argument, the output path, in $output; $3 must be the input, so
  // the scripts depend on the tool's argument order. A .wav output is a plain copy. Otherwise the
  // path is a pattern that printf fills with 0 and 1, and the reported times are "00" and "10",
  // which become the expected frames at 0 and 10,000 ms. N/A stands for the missing duration.
  const programs = {
    ffprobe: 'echo N/A',
    ffmpeg: `for output; do :; done
      case "$output" in
        *.wav) cp "$3" "$output" ;;
        *) for index in 0 1; do
          cp "$3" "$(printf "$output" $index)" && echo "pts_time:$index"0 >&2 || exit
        done ;;
      esac`,
  };
  for (const [name, script] of Object.entries(programs)) {
    await writeFile(join(home, name), `#!/bin/sh\n${script}\n`, { mode: 0o700 });
  }
  // The scripts' folder comes first, so they win over installed programs; the rest of PATH is
  // still needed for cp.
  return { PATH: [home, process.env['PATH']].join(delimiter) };
}
