import { open, stat } from 'node:fs/promises';

/** A line as it is in its file. Offsets are in bytes. */
export interface WholeLine {
  readonly text: string;
  readonly offset: number;
  /** After its line feed. */
  readonly end: number;
}

interface NewLines {
  /** Split and decoded lazily. */
  readonly lines: Iterable<WholeLine>;
  /** Where the next read continues. */
  readonly nextCursor: number;
}

/** The maximum number of bytes that are read from a file in one pass. */
export const MAX_READ_BYTES = 4 * 1024 * 1024;
/** If a file was never read, everything before its last part will already have expired. */
export const COLD_START_TAIL_BYTES = 4 * 1024 * 1024;

const LINE_FEED = 10;

/**
 * Returns the complete lines from the cursor on. An undefined cursor means that the file was never
 * read. A last line without a line feed is still being written and is left for the next time. An
 * unchanged file isn't opened.
 */
export async function readCompleteLines(
  path: string,
  fromOffset: number | undefined,
): Promise<NewLines> {
  const { size } = await stat(path);
  const start = startOf(size, fromOffset);
  if (start >= size) return { lines: [], nextCursor: start };

  const chunk = await readChunk(path, start, Math.min(MAX_READ_BYTES, size - start));
  const complete = chunk.lastIndexOf(LINE_FEED) + 1;
  // A line longer than one read is never complete. Waiting for its end would block the file.
  const isWithinLine = complete === 0 && chunk.length === MAX_READ_BYTES;
  return {
    lines: linesOf(chunk.subarray(0, complete), start),
    nextCursor: start + (isWithinLine ? chunk.length : complete),
  };
}

function startOf(size: number, cursor: number | undefined): number {
  if (cursor === undefined) return Math.max(0, size - COLD_START_TAIL_BYTES);
  // A file that has shrunk was replaced.
  return cursor > size ? 0 : cursor;
}

async function readChunk(path: string, start: number, length: number): Promise<Buffer> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, start);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

function* linesOf(complete: Buffer, start: number): Generator<WholeLine> {
  for (let from = 0; from < complete.length;) {
    const lineFeed = complete.indexOf(LINE_FEED, from);
    const text = complete.toString('utf8', from, lineFeed);
    if (text !== '') yield { text, offset: start + from, end: start + lineFeed + 1 };
    from = lineFeed + 1;
  }
}
