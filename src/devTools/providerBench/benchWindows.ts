import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

import { renderPriorTranscriptTail } from '../../agent/asr/context/priorTranscript.ts';
import type { CaptureDumpRow } from '../../agent/asr/window/dumpRow.ts';
import { textField } from '../../shared/input.ts';
import { openDump } from '../recordings/captureDumpReader.ts';

/**
 * One window of a recorded meeting, with what the live model made of it. All other models are compared
 * with that.
 */
export interface BenchWindow {
  readonly windowStartMs: number;
  /** The text that the live stages see. */
  readonly transcript: string;
  readonly alreadySurfacedTitles: readonly string[];
  /** Whether the live model found a topic worth a card. */
  readonly ref: boolean;
  readonly refTopic?: string | undefined;
  readonly hasAudio: boolean;
  /** Returns the whole row, including megabytes of audio. */
  read(): CaptureDumpRow;
}

export interface BenchCorpus {
  readonly dumps: number;
  readonly windows: readonly BenchWindow[];
}

export function readBenchCorpus(folder: string): BenchCorpus {
  if (!existsSync(folder)) throw new Error(`there is no folder ${folder}; --dumps selects another`);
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

/**
 * Returns this many items, evenly spread and the same ones every time. Without a limit, returns all of
 * them.
 */
export function sample<Item>(items: readonly Item[], count: number | undefined): readonly Item[] {
  if (!count || items.length <= count) return items;
  return Array.from({ length: count }, (_, i) => items[Math.floor((i * items.length) / count)]!);
}
