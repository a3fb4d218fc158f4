import type { FileHandle } from 'node:fs/promises';

/** A file that is written piece by piece, while more pieces arrive. */
export interface GrowingFile {
  /** Where the next piece will start, including pieces that are still being written. */
  readonly end: number;
  /** The position is determined by the call, even if the pieces reach the disk in another order. */
  append(bytes: Uint8Array): Promise<void>;
}

export function createGrowingFile(file: FileHandle, start: number): GrowingFile {
  let end = start;
  return {
    get end() {
      return end;
    },
    append(bytes) {
      const position = end;
      end += bytes.length;
      return writeWhole(file, bytes, position);
    },
  };
}

/**
 * A single write may only store a part, for example if the disk is nearly full. The next one then fails
 * with the reason.
 */
export async function writeWhole(
  file: FileHandle,
  bytes: Uint8Array,
  position: number,
): Promise<void> {
  for (let written = 0; written < bytes.length;) {
    const { bytesWritten } = await file.write(
      bytes,
      written,
      bytes.length - written,
      position + written,
    );
    written += bytesWritten;
  }
}
