/*
 * Loads a recorded meeting from its folder: the start time, the manual speaker labels, the
 * diarization and the audio. `readRecording` combines the single readers, which can also be called
 * alone, and takes only the far channel from the diarization. The JSON files for labels and
 * diarization are read with the schemas below, which fill in defaults for optional parts.
 * `locateRecording` turns a path into the bundle and root that the readers expect.
 */
import { existsSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';

import * as z from 'zod';

import { corpusDir, readMeta } from '../../data/recording/corpusBundle.ts';
import type { PcmAudio } from '../../shared/encodeWav.ts';
import { readWav } from '../recordings/loadCorpus.ts';
import { readCorpusFacts } from './corpusFacts.ts';
import { readJsonFile } from './jsonFile.ts';

const Stretches = z.array(z.object({ start: z.number(), end: z.number() }));

/**
 * `segments` is required, so a file without labels is refused rather than read as a meeting in
 * which nobody speaks. `unresolved` may be missing.
 */
const Gold = z.object({
  segments: z.array(z.object({ start: z.number(), end: z.number(), speaker: z.string() })),
  unresolved: Stretches.default([]),
});

/**
 * Both fields have defaults, so `{}` is valid and means channel 0 without segments.
 */
const Diarization = z.object({
  channel: z.number().int().min(0).default(0),
  segments: Stretches.default([]),
});

/** Who speaks when, as labelled manually. Times are in seconds from the start. */
export type Gold = z.infer<typeof Gold>;
export type GoldSegment = Gold['segments'][number];
export type Diarization = z.infer<typeof Diarization>;

/** A recorded meeting whose speakers are known. */
export interface Recording {
  readonly bundle: string;
  /** When the audio begins, in epoch milliseconds. */
  readonly startMs: number;
  /**
   * Holds only the labelled segments; the `unresolved` stretches of the file aren't passed on.
   */
  readonly gold: readonly GoldSegment[];
  readonly audio: PcmAudio;
  /** The others' channel. */
  readonly far: number;
}

export async function readRecording(bundle: string, root?: string): Promise<Recording> {
  // The files are read one after the other, with the audio last, so a bad JSON file is reported
  // before the audio is loaded.
  const startMs = await readStart(bundle, root);
  const { segments: gold } = await readGold(bundle, root);
  const diarization = await readDiarization(bundle, root);
  const audio = await readWav(bundle, root);
  return { bundle, startMs, gold, audio, far: farChannelOf(diarization, audio) };
}

export async function readStart(bundle: string, root?: string): Promise<number> {
  const startMs = Date.parse((await readMeta(bundle, root)).capturedAtIso);
  // `Date.parse` returns NaN for text that isn't a date, so a malformed value ends here too.
  if (Number.isNaN(startMs)) throw new Error(`${bundle}: meta.json has no capturedAtIso`);
  return startMs;
}

/** Returns whether the recording has its audio and its speakers. */
export function isComplete(bundle: string, root: string): boolean {
  return ['audio.wav', 'diarization.json', 'speaker_gold.json'].every((name) =>
    existsSync(join(corpusDir(bundle, root), name)),
  );
}

/**
 * Channels count from 0. The limit keeps the index within the audio: channel 1 of a mono file
 * becomes min(1, 0) = 0.
 */
export function farChannelOf({ channel }: Diarization, { channels }: PcmAudio): number {
  return Math.min(channel, channels - 1);
}

export function readGold(bundle: string, root?: string): Promise<Gold> {
  return readJsonFile(join(corpusDir(bundle, root), 'speaker_gold.json'), Gold);
}

export function readDiarization(bundle: string, root?: string): Promise<Diarization> {
  return readJsonFile(join(corpusDir(bundle, root), 'diarization.json'), Diarization);
}

/** Returns the recording in this folder. Without a folder, returns the reference recording. */
export async function locateRecording(
  folder: string | undefined,
): Promise<{ bundle: string; root: string }> {
  // An empty string also counts as no folder. For a path such as "/data/corpus/m1", the bundle is
  // "m1" and the root "/data/corpus".
  const path = resolve(folder || corpusDir((await readCorpusFacts()).referenceBundle));
  return { bundle: basename(path), root: dirname(path) };
}
