import { closeSync, openSync, readSync } from 'node:fs';

import type { AsrUtterance, FusedDetect } from '../../agent/asr/types.ts';
import type { CaptureDumpRow } from '../../agent/asr/window/dumpRow.ts';
import {
  asRecord,
  isRecord,
  parseJson,
  recordsOf,
  textField,
  textsOf,
} from '../../shared/input.ts';

/** The position of a window's row in its file. */
interface DumpedWindow {
  /** -1 if the row doesn't say. */
  readonly startMs: number;
  readonly hasUtterances: boolean;
  readonly at: number;
  readonly bytes: number;
}

/**
 * The windows of a recorded meeting. Each row contains megabytes of audio, so only their positions are
 * kept.
 */
export interface OpenedDump {
  /** The number of lines that aren't blank, readable or not. */
  readonly lines: number;
  /** In the order in which they first appear. */
  readonly windows: readonly DumpedWindow[];
  read(window: DumpedWindow): CaptureDumpRow;
}

/** Decides whether a later row of the same window replaces the earlier one. By default it does. */
type RowChoice = (later: DumpedWindow, kept: DumpedWindow) => boolean;

/**
 * A window takes a few megabytes. Anything longer was left by a crash, and wouldn't fit into a string.
 */
const MAX_LINE_BYTES = 256 * 1024 * 1024;

const CHUNK_BYTES = 1024 * 1024;
const LINE_FEED = 10;

/** Opens a dump. Skips lines that were cut off when the program ended, and lines from other files. */
export function openDump(path: string, replaces: RowChoice = () => true): OpenedDump {
  const windows = new Map<number, DumpedWindow>();
  let lines = 0;
  const file = openSync(path, 'r');
  try {
    for (const { at, bytes } of linesOf(file)) {
      if (bytes > MAX_LINE_BYTES) {
        lines += 1;
        continue;
      }
      const text = readText(file, at, bytes);
      if (text.trim() === '') continue;
      lines += 1;
      const row = parseJson(text);
      if (!isRecord(row)) continue;
      const { windowStartMs, geminiUtterances: utterances } = row;
      const isWindow =
        windowStartMs !== undefined || utterances || textField(row, 'audioWavBase64');
      if (!isWindow) continue;
      const startMs = typeof windowStartMs === 'number' ? windowStartMs : -1;
      const hasUtterances = Array.isArray(utterances) && utterances.length > 0;
      const window = { startMs, hasUtterances, at, bytes };
      const kept = windows.get(startMs);
      if (!kept || replaces(window, kept)) windows.set(startMs, window);
    }
  } finally {
    closeSync(file);
  }
  return {
    lines,
    windows: [...windows.values()],
    read({ at, bytes }) {
      const reopened = openSync(path, 'r');
      try {
        return rowOf(asRecord(parseJson(readText(reopened, at, bytes))));
      } finally {
        closeSync(reopened);
      }
    },
  };
}

/**
 * Rows from earlier builds may lack members, and a damaged row must not end a run that is already half
 * paid for.
 */
function rowOf(row: ReturnType<typeof asRecord>): CaptureDumpRow {
  const { geminiDetect, ...others } = row;
  const { windowStartMs, names, alreadySurfacedTitles, geminiUtterances } = row;
  const utterances = recordsOf(geminiUtterances)
    .filter(({ text }) => typeof text === 'string')
    .map((utterance) => ({ ...utterance, speaker: textField(utterance, 'speaker') ?? '' }));
  return {
    ...(others as unknown as CaptureDumpRow),
    windowStartMs: typeof windowStartMs === 'number' ? windowStartMs : 0,
    audioWavBase64: textField(row, 'audioWavBase64') ?? '',
    names: textsOf(names),
    alreadySurfacedTitles: textsOf(alreadySurfacedTitles),
    geminiUtterances: utterances as unknown as readonly AsrUtterance[],
    ...(isRecord(geminiDetect) ? { geminiDetect: geminiDetect as unknown as FusedDetect } : {}),
  };
}

function* linesOf(file: number): Generator<{ at: number; bytes: number }> {
  const chunk = Buffer.alloc(CHUNK_BYTES);
  let lineAt = 0;
  for (let chunkAt = 0; ;) {
    const length = readSync(file, chunk, 0, CHUNK_BYTES, chunkAt);
    if (length === 0) {
      if (chunkAt > lineAt) yield { at: lineAt, bytes: chunkAt - lineAt };
      return;
    }
    const part = chunk.subarray(0, length);
    for (let end = part.indexOf(LINE_FEED); end >= 0; end = part.indexOf(LINE_FEED, end + 1)) {
      yield { at: lineAt, bytes: chunkAt + end - lineAt };
      lineAt = chunkAt + end + 1;
    }
    chunkAt += length;
  }
}

let lineBuffer = Buffer.alloc(0);

/** Reuses the same buffer for every line. New ones would pile up faster than they are freed. */
function readText(file: number, at: number, bytes: number): string {
  if (lineBuffer.length < bytes) lineBuffer = Buffer.alloc(bytes * 2);
  return lineBuffer.toString('utf8', 0, readSync(file, lineBuffer, 0, bytes, at));
}
