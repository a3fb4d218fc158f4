import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';

import { isSamePerson } from '../../agent/asr/roster/samePerson.ts';
import {
  corpusPaths,
  type CorpusTranscriptEntry,
  readTranscript,
} from '../../data/recording/corpusBundle.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';

export interface RepairStats {
  readonly scanned: number;
  readonly changed: number;
  /** The number of lines on the engineer's side. */
  readonly selfBefore: number;
  readonly selfAfter: number;
  /** The channel that each name was assigned to. */
  readonly decisions: Readonly<Record<string, 0 | 1>>;
  /** Lines that were left alone, because the channels themselves show who spoke. */
  readonly skippedMeasured: number;
  readonly skippedNoName: number;
}

/**
 * Decides again who spoke each line for which only the name had decided it. A second run changes
 * nothing.
 */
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
    const channel = isSamePerson(selfName, name) ? 1 : 0;
    decisions.set(name, channel);
    return channel === entry.channel ? entry : { ...entry, channel };
  });
  return {
    entries: repaired,
    stats: {
      scanned: entries.length,
      changed: repaired.filter((entry, index) => entry !== entries[index]).length,
      selfBefore: countEngineerLines(entries),
      selfAfter: countEngineerLines(repaired),
      decisions: Object.fromEntries(decisions),
      skippedMeasured,
      skippedNoName,
    },
  };
}

function countEngineerLines(entries: readonly CorpusTranscriptEntry[]): number {
  return entries.filter(({ channel }) => channel === 1).length;
}

/** Returns the recorder's own bundles, or none if the folder doesn't exist. */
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
