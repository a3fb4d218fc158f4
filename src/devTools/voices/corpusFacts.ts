import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

import * as z from 'zod';

import { kelvoCorpusRoot } from '../../data/recording/corpusRoot.ts';
import { asMeetingId, type MeetingId } from '../../shared/ids.ts';
import { commandFor } from '../toolkit/commandLine.ts';
import { readJsonFile } from './jsonFile.ts';

const MEETING_ID = /^mtg-\d{8}-\d{6}-[0-9a-f]{4}$/;

const Facts = z.object({
  /** The recording whose model output is replayed. */
  referenceBundle: z.string().regex(MEETING_ID),
  /** All recordings whose speakers were labelled manually. */
  bundles: z.array(z.string().regex(MEETING_ID)),
  /** The first name of the engineer whose meetings these are. */
  engineer: z.string(),
  /** The short names in these labels, with the full names that they stand for. */
  goldAliases: z.record(z.string(), z.string()),
  /** Parts of labels, with the people whom they stand for. The first match counts. */
  nameFragments: z.array(z.tuple([z.string().min(1), z.string()])),
  /** Each person, with every spelling that occurs in the recordings. */
  people: z.record(z.string(), z.array(z.string())),
  /**
   * The number of right and wrong names in the reference recording's model output, counted by other
   * means.
   */
  expectedBaseline: z
    .object({ correct: z.number(), wrong: z.number() })
    .default({ correct: 184, wrong: 36 }),
});

/** What depends on the recordings at hand, and not on the tools that replay them. */
export type CorpusFacts = z.infer<typeof Facts>;

/**
 * Returns a path in the folder with the facts, the model output and everything else that belongs to the
 * recordings.
 */
export function replayFolder(...path: readonly string[]): string {
  return join(kelvoCorpusRoot(), 'speaker-replay', ...path);
}

export function readCorpusFacts(): Promise<CorpusFacts> {
  const content = 'names the reference recording and the speakers of all recordings';
  return readCorpusFile(replayFolder('corpus.json'), Facts, content);
}

/**
 * Reads a file that somebody has to write for the recordings at hand. If it is missing, the error says
 * what it should contain.
 */
export async function readCorpusFile<Output>(
  path: string,
  form: z.ZodType<Output>,
  content: string,
): Promise<Output> {
  if (existsSync(path)) return await readJsonFile(path, form);
  const writer = join(import.meta.dirname, '../../../standins/sampleMeeting/writeVoiceCorpus.ts');
  throw new Error(
    `there is no ${path}, which ${content}. This writes an example, with recordings to try it on:\n  ${commandFor(writer)} FOLDER`,
  );
}

/** Returns the recordings among a folder's entries, oldest first. */
export function meetingIdsIn(names: readonly string[]): MeetingId[] {
  return names
    .filter((name) => MEETING_ID.test(name))
    .toSorted()
    .map(asMeetingId);
}

export async function listRecordings(root: string): Promise<MeetingId[]> {
  const recordings = meetingIdsIn(await readdir(root));
  if (recordings.length > 0) return recordings;
  throw new Error(`${root} has no recordings, which would be named mtg-YYYYMMDD-HHMMSS-xxxx`);
}

/** Returns the name of a recording for reports. */
export function shortId(bundle: string): string {
  return bundle.slice(-4);
}
