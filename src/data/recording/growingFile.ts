import type { FileHandle } from 'node:fs/promises';

/** A file that is written piece by piece while more pieces come. */
export interface GrowingFile {
  /** Where the next piece will begin, also of pieces that are still being written. */
  readonly end: number;
  /** Its place is settled at the call, whatever order the pieces reach the disk in. */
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

/** One write may take only a part, as when the disk is nearly full: the next one then says why. */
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
