import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';

import type { UserId } from '../../shared/ids.ts';
import { isRecord } from '../../shared/input.ts';
import { readJsonFile, writeJsonFile } from '../../shared/jsonFile.ts';
import { kelvoCorpusRoot } from './corpusRoot.ts';

/**
 * A recorded meeting is a folder with its audio in two channels, the far end and the engineer, and with
 * what was seen and said. The recorder creates it, and developers' tools read it and add to it.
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
  /** Contains a folder for each replay, and the reports about them. */
  readonly runsDir: string;
}

/** Written when a recording ends. If it is missing, the recording was cut off. */
export interface CorpusMeta {
  /** The bundle's name, which may differ from the meeting's id in the memory. */
  readonly meetingId: string;
  readonly userId: UserId;
  /** When the audio starts, in UTC with milliseconds. */
  readonly capturedAtIso: string;
  /** Null if unknown. */
  readonly durationMs: number | null;
  readonly paceBucket: string;
  readonly meetingType: string;
  readonly notes?: string | undefined;
  readonly videoBytes?: number | undefined;
  /** What the page reported about the microphone, and how it was measured. */
  readonly mic?: Readonly<Record<string, unknown>> | undefined;
  readonly frames?: CorpusFrameStamp | undefined;
  /** Read from the tiles of the video call. */
  readonly tileNames?: readonly string[] | undefined;
}

/** How many windows of the meeting included a frame. */
export interface CorpusFrameStamp {
  readonly windows: number;
  readonly withFrame: number;
  readonly missing: number;
  readonly missRate: number;
}

/** A frame's number is its file name. Entries may be in any order. */
export interface CorpusFrame {
  readonly seq: number;
  readonly tsMs: number;
  readonly sha256: string;
}

/** How the side of a line was determined. */
export type ChannelEvidence = 'name' | 'onset' | 'dominance' | 'default';

/** Times are relative to the start of the audio. */
export interface CorpusTranscriptEntry {
  readonly tsMs: number;
  /** 1 if the engineer said it. */
  readonly channel: 0 | 1;
  /** The far end's names, numbered in order of appearance. */
  readonly speaker: number | null;
  readonly text: string;
  readonly isFinal: boolean;
  readonly confidence?: number | undefined;
  readonly speakerName?: string | undefined;
  /** The name that was withheld from the line. */
  readonly speakerRejected?: string | undefined;
  /** How the channel was determined. If missing, by the name. */
  readonly channelEvidence?: ChannelEvidence | undefined;
}

/** The folder that contains all bundles. */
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

/** Returns why a bundle can't have this name, or undefined if it can. */
export function bundleNameFault(bundle: string): string | undefined {
  const isFolderName = !/[/\\]/.test(bundle) && bundle !== '.' && bundle !== '..';
  return isFolderName ? undefined : 'must be a single path segment';
}

/** Returns the paths of an existing bundle. For a mistyped name, the error says so. */
export function findBundle(bundle: string, root: string = corpusRoot()): CorpusPaths {
  const paths = corpusPaths(bundle, root);
  if (!existsSync(paths.dir)) throw new Error(`there is no bundle "${bundle}" in ${root}`);
  return paths;
}

export async function ensureCorpusDir(bundle: string, root?: string): Promise<CorpusPaths> {
  const paths = corpusPaths(bundle, root);
  // Other people who use this machine must not be able to listen to the meeting.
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

/** Returns an empty list if the index can't be read, as after a recording that was cut off. */
export async function readFramesIndex(bundle: string, root?: string): Promise<CorpusFrame[]> {
  const { framesJson } = corpusPaths(bundle, root);
  return await readJsonFile<CorpusFrame[]>(framesJson).catch(() => []);
}

export function readFrameBase64(bundle: string, seq: number, root?: string): Promise<string> {
  return readFile(frameFile(corpusPaths(bundle, root), seq), 'base64');
}
