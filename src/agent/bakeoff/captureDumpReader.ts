import { closeSync, openSync, readSync } from 'node:fs';

import { isRecord, parseJson } from '../../shared/input.ts';
import type { CaptureDumpRow } from '../asr/window/dumpRow.ts';

/** Where one window's row lies in its file. */
export interface DumpedWindow {
  /** -1 when the row doesn't tell. */
  readonly startMs: number;
  readonly hasUtterances: boolean;
  readonly at: number;
  readonly bytes: number;
}

/** A recorded meeting's windows. Each row holds megabytes of sound, so only their places are kept. */
export interface OpenedDump {
  /** Lines that aren't blank, readable or not. */
  readonly lines: number;
  /** In the order in which they first occur. */
  readonly windows: readonly DumpedWindow[];
  read(window: DumpedWindow): CaptureDumpRow;
}

/** Which of a window's rows counts: the last one, unless told otherwise. */
export type RowChoice = (later: DumpedWindow, kept: DumpedWindow) => boolean;

/** Rows of earlier builds may lack them. */
const NOTHING_KNOWN = { windowStartMs: 0, names: [], alreadySurfacedTitles: [] };

const CHUNK_BYTES = 1024 * 1024;
const LINE_FEED = 10;

/** A line that was torn when the program ended is skipped. */
export function openDump(path: string, replaces: RowChoice = () => true): OpenedDump {
  const windows = new Map<number, DumpedWindow>();
  let lines = 0;
  const file = openSync(path, 'r');
  try {
    for (const { at, bytes } of linesOf(file)) {
      const text = readText(file, at, bytes);
      if (text.trim() === '') continue;
      lines += 1;
      const row = parseJson(text);
      if (!isRecord(row)) continue;
      const { windowStartMs, geminiUtterances: said } = row;
      const startMs = typeof windowStartMs === 'number' ? windowStartMs : -1;
      const hasUtterances = Array.isArray(said) && said.length > 0;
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
      const again = openSync(path, 'r');
      try {
        const row = JSON.parse(readText(again, at, bytes)) as CaptureDumpRow;
        return { ...NOTHING_KNOWN, ...row };
      } finally {
        closeSync(again);
      }
    },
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

let room = Buffer.alloc(0);

/** The same memory serves every line: a new piece for each would pile up faster than it is freed. */
function readText(file: number, at: number, bytes: number): string {
  if (room.length < bytes) room = Buffer.alloc(bytes * 2);
  return room.toString('utf8', 0, readSync(file, room, 0, bytes, at));
}
