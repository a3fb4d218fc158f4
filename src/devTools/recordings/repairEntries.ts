import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';

import { namesMatch } from '../../agent/asr/roster/namesMatch.ts';
import {
  corpusPaths,
  type CorpusTranscriptEntry,
  readTranscript,
} from '../../data/recording/corpusBundle.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';

export interface RepairStats {
  readonly scanned: number;
  readonly changed: number;
  /** Lines on the engineer's side. */
  readonly selfBefore: number;
  readonly selfAfter: number;
  /** The side of each name that was decided by. */
  readonly decisions: Readonly<Record<string, 0 | 1>>;
  /** Left alone, because the channels themselves said whose they are. */
  readonly skippedMeasured: number;
  readonly skippedNoName: number;
}

/** Decides anew whose each line is, where its name alone had decided it. A second run changes nothing. */
export function repairEntries(
  entries: readonly CorpusTranscriptEntry[],
  selfName: string,
): { readonly entries: CorpusTranscriptEntry[]; readonly stats: RepairStats } {
  const decisions = new Map<string, 0 | 1>();
  let skippedMeasured = 0;
  let skippedNoName = 0;
  const repaired = entries.map((entry): CorpusTranscriptEntry => {
    const name = entry.speakerName?.trim() ?? '';
    if ((entry.channelEvidence ?? 'name') !== 'name') {
      skippedMeasured += 1;
      return entry;
    }
    if (name === '') {
      skippedNoName += 1;
      return entry;
    }
    const channel = namesMatch(selfName, name) ? 1 : 0;
    decisions.set(name, channel);
    return channel === entry.channel ? entry : { ...entry, channel };
  });
  return {
    entries: repaired,
    stats: {
      scanned: entries.length,
      changed: repaired.filter((entry, index) => entry !== entries[index]).length,
      selfBefore: ofEngineer(entries),
      selfAfter: ofEngineer(repaired),
      decisions: Object.fromEntries(decisions),
      skippedMeasured,
      skippedNoName,
    },
  };
}

function ofEngineer(entries: readonly CorpusTranscriptEntry[]): number {
  return entries.filter(({ channel }) => channel === 1).length;
}

/** The recorder's own bundles; none where there is no such folder. */
export async function listBundles(root: string): Promise<string[]> {
  const names = await readdir(root).catch(() => []);
  return names
    .filter((name) => name.startsWith('mtg-') && existsSync(corpusPaths(name, root).transcriptJson))
    .toSorted();
}

export async function repairBundle(
  bundle: string,
  selfName: string,
  root: string,
  isApplied: boolean,
): Promise<RepairStats> {
  const { entries, stats } = repairEntries(await readTranscript(bundle, root), selfName);
  if (isApplied && stats.changed > 0) {
    await writeJsonFile(corpusPaths(bundle, root).transcriptJson, entries);
  }
  return stats;
}
