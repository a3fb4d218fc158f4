import { join } from 'node:path';

import { z } from 'zod';

import { kelvoCorpusRoot } from '../../data/recording/corpusRoot.ts';
import { asMeetingId, type MeetingId } from '../../shared/ids.ts';
import { readJsonFile } from './jsonFile.ts';

const MEETING_ID = /^mtg-\d{8}-\d{6}-[0-9a-f]{4}$/;

const Facts = z.object({
  /** The recording whose model output is replayed. */
  referenceBundle: z.string().regex(MEETING_ID),
  /** All recordings whose speakers a person wrote down. */
  bundles: z.array(z.string().regex(MEETING_ID)),
  /** The first name of the engineer whose meetings these are. */
  engineer: z.string(),
  /** What a person wrote down for short, and the whole name. */
  goldAliases: z.record(z.string(), z.string()),
  /** A part of a label and whom it stands for; the first that fits counts. */
  nameFragments: z.array(z.tuple([z.string().min(1), z.string()])),
  /** Each person with every spelling that occurs in the recordings. */
  people: z.record(z.string(), z.array(z.string())),
  /** The right and wrong names in the reference recording's model output, counted by other means. */
  expectedBaseline: z
    .object({ correct: z.number(), wrong: z.number() })
    .default({ correct: 184, wrong: 36 }),
});

/** What belongs to the recordings at hand and not to the tools that replay them. */
export type CorpusFacts = z.infer<typeof Facts>;

/** Holds the facts, the model output and whatever else goes with the recordings. */
export function replayFolder(...path: readonly string[]): string {
  return join(kelvoCorpusRoot(), 'speaker-replay', ...path);
}

export function readCorpusFacts(): Promise<CorpusFacts> {
  return readJsonFile(replayFolder('corpus.json'), Facts);
}

/** The recordings among a folder's entries, the oldest first. */
export function meetingIdsIn(names: readonly string[]): MeetingId[] {
  return names
    .filter((name) => MEETING_ID.test(name))
    .toSorted()
    .map(asMeetingId);
}

/** How a recording is called in a report. */
export function shortId(bundle: string): string {
  return bundle.slice(-4);
}
