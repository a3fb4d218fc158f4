import { type FileHandle, open } from 'node:fs/promises';

import { createGrowingFile, type GrowingFile } from './growingFile.ts';

/**
 * The screen as recorded by the page: one stream in pieces. There is no file until the first one
 * arrives.
 */
export interface RecordedVideo {
  readonly bytes: number;
  append(chunk: Uint8Array): Promise<void>;
  close(): Promise<void>;
}

/** Two streams can't be joined, so a recording that is continued uses `otherPath`. */
export function createRecordedVideo(path: string, otherPath: string): RecordedVideo {
  let opened: Promise<{ file: FileHandle; pieces: GrowingFile }> | undefined;
  let bytes = 0;
  const openFile = async () => {
    const file = await open(path, 'wx').catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error;
      return open(otherPath, 'w');
    });
    return { file, pieces: createGrowingFile(file, 0) };
  };
  return {
    get bytes() {
      return bytes;
    },
    async append(chunk) {
      opened ??= openFile();
      const { pieces } = await opened;
      await pieces.append(chunk);
      bytes += chunk.length;
    },
    async close() {
      const video = await opened?.catch(() => undefined);
      await video?.file.close();
    },
  };
}
