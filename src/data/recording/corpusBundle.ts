import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';

import type { UserId } from '../../shared/ids.ts';
import { isRecord } from '../../shared/input.ts';
import { readJsonFile, writeJsonFile } from '../../shared/jsonFile.ts';
import { kelvoCorpusRoot } from './corpusRoot.ts';

/**
 * A recorded meeting is a folder: its sound in two channels, the far end and the engineer, with what was
 * seen and said. The recorder makes it, and developers' tools read it and add to it.
 */
export interface CorpusPaths {
  readonly dir: string;
  readonly audioWav: string;
  readonly videoWebm: string;
  readonly framesDir: string;
  readonly framesJson: string;
  readonly transcriptJson: string;
  readonly metaJson: string;
  readonly oracleJson: string;
  /** A folder for each replay, and the reports over them. */
  readonly runsDir: string;
}

/** Written when a recording ends: without it the recording was cut off. */
export interface CorpusMeta {
  /** The bundle's name, which needn't be the id that the memory has for the meeting. */
  readonly meetingId: string;
  readonly userId: UserId;
  /** When the sound begins, in UTC with milliseconds. */
  readonly capturedAtIso: string;
  /** Null when it could not be told. */
  readonly durationMs: number | null;
  readonly paceBucket: string;
  readonly meetingType: string;
  readonly notes?: string | undefined;
  readonly videoBytes?: number | undefined;
  /** What the page said of the microphone, and how it was measured. */
  readonly mic?: Readonly<Record<string, unknown>> | undefined;
  readonly frames?: CorpusFrameStamp | undefined;
  /** Read off the tiles of the video call. */
  readonly tileNames?: readonly string[] | undefined;
}

/** How many windows of the meeting came with a picture. */
export interface CorpusFrameStamp {
  readonly windows: number;
  readonly withFrame: number;
  readonly missing: number;
  readonly missRate: number;
}

/** A picture is named by its number. Entries may be in any order. */
export interface CorpusFrame {
  readonly seq: number;
  readonly tsMs: number;
  readonly sha256: string;
}

/** How a line's side was decided. */
export type ChannelEvidence = 'name' | 'onset' | 'dominance' | 'default';

/** Times count from the start of the sound. */
export interface CorpusTranscriptEntry {
  readonly tsMs: number;
  /** 1 for what the engineer said. */
  readonly channel: 0 | 1;
  /** The far end's names, numbered as they first appear. */
  readonly speaker: number | null;
  readonly text: string;
  readonly isFinal: boolean;
  readonly confidence?: number | undefined;
  readonly speakerName?: string | undefined;
  /** The name that was withheld from the line. */
  readonly speakerRejected?: string | undefined;
  /** How the channel was decided; by the name where it is missing. */
  readonly channelEvidence?: ChannelEvidence | undefined;
}

/** The folder of all bundles. */
export function corpusRoot(): string {
  return join(kelvoCorpusRoot(), 'bakeoff-corpus');
}

export function corpusDir(bundle: string, root: string = corpusRoot()): string {
  return join(root, bundle);
}

export function corpusPaths(bundle: string, root?: string): CorpusPaths {
  const dir = corpusDir(bundle, root);
  return {
    dir,
    audioWav: join(dir, 'audio.wav'),
    videoWebm: join(dir, 'video.webm'),
    framesDir: join(dir, 'frames'),
    framesJson: join(dir, 'frames.json'),
    transcriptJson: join(dir, 'transcript.json'),
    metaJson: join(dir, 'meta.json'),
    oracleJson: join(dir, 'oracle.json'),
    runsDir: join(dir, 'runs'),
  };
}

export function frameFile(paths: CorpusPaths, seq: number): string {
  return join(paths.framesDir, `${String(seq).padStart(6, '0')}.jpg`);
}

/** Why a bundle can't have this name, if it can't. */
export function bundleNameFault(bundle: string): string | undefined {
  const isFolderName = !/[/\\]/.test(bundle) && bundle !== '.' && bundle !== '..';
  return isFolderName ? undefined : 'must be a single path segment';
}

/** The paths of a bundle that is there; a mistyped name is told as such. */
export function findBundle(bundle: string, root: string = corpusRoot()): CorpusPaths {
  const paths = corpusPaths(bundle, root);
  if (!existsSync(paths.dir)) throw new Error(`there is no bundle "${bundle}" in ${root}`);
  return paths;
}

export async function ensureCorpusDir(bundle: string, root?: string): Promise<CorpusPaths> {
  const paths = corpusPaths(bundle, root);
  // Other people of this machine must not hear the meeting.
  await mkdir(paths.framesDir, { recursive: true, mode: 0o700 });
  await mkdir(paths.runsDir, { recursive: true, mode: 0o700 });
  return paths;
}

export async function writeMeta(meta: CorpusMeta, root?: string): Promise<void> {
  await writeJsonFile(corpusPaths(meta.meetingId, root).metaJson, meta);
}

export function readMeta(bundle: string, root?: string): Promise<CorpusMeta> {
  return readJsonFile(corpusPaths(bundle, root).metaJson);
}

export async function readTranscript(
  bundle: string,
  root?: string,
): Promise<CorpusTranscriptEntry[]> {
  const { transcriptJson } = corpusPaths(bundle, root);
  const entries = await readJsonFile<CorpusTranscriptEntry[]>(transcriptJson);
  if (Array.isArray(entries) && entries.every(isRecord)) return entries;
  throw new Error(`${transcriptJson} holds no transcript`);
}

/** Empty without a readable index, as after a recording that was cut off. */
export async function readFramesIndex(bundle: string, root?: string): Promise<CorpusFrame[]> {
  const { framesJson } = corpusPaths(bundle, root);
  return await readJsonFile<CorpusFrame[]>(framesJson).catch(() => []);
}

export function readFrameBase64(bundle: string, seq: number, root?: string): Promise<string> {
  return readFile(frameFile(corpusPaths(bundle, root), seq), 'base64');
}
