import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

import { renderPriorTranscriptTail } from '../../agent/asr/context/priorTranscript.ts';
import type { CaptureDumpRow } from '../../agent/asr/window/dumpRow.ts';
import { textField } from '../../shared/input.ts';
import { openDump } from '../recordings/captureDumpReader.ts';

/** One window of a recorded meeting, with what the live model made of it: all others are held against that. */
export interface BenchWindow {
  readonly windowStartMs: number;
  /** As the live stages see it. */
  readonly transcript: string;
  readonly alreadySurfacedTitles: readonly string[];
  /** Whether the live model found a topic worth a card. */
  readonly ref: boolean;
  readonly refTopic?: string | undefined;
  readonly hasAudio: boolean;
  /** The whole row, with its megabytes of sound. */
  read(): CaptureDumpRow;
}

export interface BenchCorpus {
  readonly dumps: number;
  readonly windows: readonly BenchWindow[];
}

export function readBenchCorpus(folder: string): BenchCorpus {
  if (!existsSync(folder)) throw new Error(`there is no folder ${folder}; --dumps names another`);
  const files = readdirSync(folder).filter((name) => name.endsWith('.jsonl'));
  const windows = files.toSorted().flatMap((name) => {
    const dump = openDump(join(folder, name));
    return dump.windows.map((window): BenchWindow => {
      const { geminiDetect, ...row } = dump.read(window);
      return {
        windowStartMs: row.windowStartMs,
        transcript: renderPriorTranscriptTail(row.geminiUtterances ?? [], { maxChars: Infinity }),
        alreadySurfacedTitles: row.alreadySurfacedTitles,
        ref: geminiDetect?.detected === true,
        refTopic: textField(geminiDetect, 'topic')?.trim() || undefined,
        hasAudio: Boolean(row.audioWavBase64),
        read: () => dump.read(window),
      };
    });
  });
  return { dumps: files.length, windows };
}

/** So many of them, evenly spread and the same ones each time; all of them without a limit. */
export function sample<Item>(items: readonly Item[], count: number | undefined): readonly Item[] {
  if (!count || items.length <= count) return items;
  return Array.from({ length: count }, (_, i) => items[Math.floor((i * items.length) / count)]!);
}
