/*
 * Lays out on disk what a replay reads: a bundle with the audio and its descriptions, a run with
 * the planned windows and what was heard in them, and a corpus.json that names the bundle. The
 * store is taught last, when all these files are complete.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { tone } from '../../src/agent/speaker/testSpeakerModel.ts';
import { teachStore } from '../../src/devTools/voices/scratchStore.ts';
import { encodeWav } from '../../src/shared/encodeWav.ts';

const BUNDLE = 'mtg-20260803-090000-0a01';
const RATE = 16_000;
const MINUTES = 60;
const REPETITIONS = [1, 2, 3];

/**
 * Writes an hour in two channels, with one line of five seconds per minute that the model heard three
 * times.
 */
export async function writeHourCorpus(root: string): Promise<void> {
  const bundle = join(root, 'bakeoff-corpus', BUNDLE);
  const run = join(root, 'speaker-replay', 'run');
  for (const folder of [bundle, run]) await mkdir(folder, { recursive: true });
  const write = (folder: string, name: string, value: unknown) =>
    writeFile(join(folder, name), JSON.stringify(value));

  // 115.2 million samples of two bytes, about 230 MB in memory.
  const samples = new Int16Array(2 * RATE * 60 * MINUTES);
  const minute = tone(300, 60, RATE);
  for (let frame = 0; frame < samples.length / 2; frame += 1) {
    // The modulo plays one minute of tone over and over, and only into the first channel; the
    // second stays silent.
    samples[frame * 2] = (minute[frame % minute.length] ?? 0) * 32_767;
  }
  await writeFile(join(bundle, 'audio.wav'), encodeWav({ samples, sampleRate: RATE, channels: 2 }));
  await write(bundle, 'meta.json', { capturedAtIso: new Date(0).toISOString() });
  await write(bundle, 'speaker_gold.json', { segments: [] });
  await write(bundle, 'diarization.json', { channel: 0, segments: [] });

  // Window 2, for example, lasts from 120,000 to 125,000 ms.
  const windows = Array.from({ length: MINUTES }, (_, k) => ({
    k,
    s: k * 60_000,
    e: k * 60_000 + 5000,
  }));
  await write(run, 'roster_plan2.json', windows);
  // The repetitions differ only in their number, so their 180 rows describe just 60 different
  // stretches of audio.
  for (const rep of REPETITIONS) {
    const rows = windows.map(({ k, s }) => {
      const utterances = [{ speaker: 'Dora', text: '', tsMs: s }];
      return JSON.stringify({ arm: 'A_asRun', frameMode: 'frame', k, rep, utterances });
    });
    await writeFile(join(run, `ring_frame_r${rep}.jsonl`), rows.join('\n'));
  }
  await write(join(root, 'speaker-replay'), 'corpus.json', {
    referenceBundle: BUNDLE,
    bundles: [BUNDLE],
    engineer: '',
    goldAliases: {},
    nameFragments: [],
    people: {},
  });
  await teachStore(root, async () => undefined);
}
