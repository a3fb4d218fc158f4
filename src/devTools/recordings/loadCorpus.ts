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
import type { MeetingId } from '../../shared/ids.ts';
import { readJsonFile, writeJsonFile } from '../../shared/jsonFile.ts';
import { decodeWav } from './corpusWav.ts';
import type { OracleAnnotation } from './oracleAnnotation.ts';

export async function writeOracle(annotation: OracleAnnotation, root?: string): Promise<void> {
  await writeJsonFile(corpusPaths(annotation.meetingId, root).oracleJson, annotation);
}

export function readOracle(meetingId: MeetingId, root?: string): Promise<OracleAnnotation> {
  return readJsonFile(corpusPaths(meetingId, root).oracleJson);
}

export async function readWav(meetingId: MeetingId, root?: string): Promise<PcmAudio> {
  return decodeWav(await readFile(corpusPaths(meetingId, root).audioWav));
}

export interface LoadedCorpus {
  readonly meta: CorpusMeta;
  readonly wav: PcmAudio;
  readonly transcript: readonly CorpusTranscriptEntry[];
  readonly frames: readonly CorpusFrame[];
  readonly paths: CorpusPaths;
}

export async function loadCorpus(meetingId: MeetingId, root?: string): Promise<LoadedCorpus> {
  const [meta, wav, transcript, frames] = await Promise.all([
    readMeta(meetingId, root),
    readWav(meetingId, root),
    readTranscript(meetingId, root),
    readFramesIndex(meetingId, root),
  ]);
  return { meta, wav, transcript, frames, paths: corpusPaths(meetingId, root) };
}
