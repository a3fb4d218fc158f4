/*
 * Loads the files of a recorded bundle, and stores and reads its annotation. corpusPaths turns the
 * bundle's name and the optional root into the location of each file. loadCorpus leaves the
 * annotation out, so callers that score against it read it separately.
 */
import { readFile } from 'node:fs/promises';

import {
  corpusPaths,
  readFramesIndex,
  readMeta,
  readTranscript,
  type CorpusFrame,
  type CorpusMeta,
  type CorpusPaths,
  type CorpusTranscriptEntry,
} from '../../data/recording/corpusBundle.ts';
import type { PcmAudio } from '../../shared/encodeWav.ts';
import { readJsonFile, writeJsonFile } from '../../shared/jsonFile.ts';
import { decodeWav } from './corpusWav.ts';
import type { OracleAnnotation } from './oracleAnnotation.ts';

/**
 * The file's place follows from meetingId, so readOracle finds it only under that name.
 */
export async function writeOracle(annotation: OracleAnnotation, root?: string): Promise<void> {
  await writeJsonFile(corpusPaths(annotation.meetingId, root).oracleJson, annotation);
}

export function readOracle(bundle: string, root?: string): Promise<OracleAnnotation> {
  return readJsonFile(corpusPaths(bundle, root).oracleJson);
}

/**
 * Holds the whole file in memory, and rejects if it isn't 16-bit PCM.
 */
export async function readWav(bundle: string, root?: string): Promise<PcmAudio> {
  return decodeWav(await readFile(corpusPaths(bundle, root).audioWav));
}

export interface LoadedCorpus {
  readonly meta: CorpusMeta;
  readonly wav: PcmAudio;
  readonly transcript: readonly CorpusTranscriptEntry[];
  readonly frames: readonly CorpusFrame[];
  readonly paths: CorpusPaths;
}

export async function loadCorpus(bundle: string, root?: string): Promise<LoadedCorpus> {
  // If one of the reads fails, the whole load does.
  const [meta, wav, transcript, frames] = await Promise.all([
    readMeta(bundle, root),
    readWav(bundle, root),
    readTranscript(bundle, root),
    readFramesIndex(bundle, root),
  ]);
  return { meta, wav, transcript, frames, paths: corpusPaths(bundle, root) };
}
