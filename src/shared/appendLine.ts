import { appendFile, mkdir, open } from 'node:fs/promises';
import { dirname } from 'node:path';

const LINE_FEED = 10;

/** Adds a line, with its line break, to a file that only its owner can read. */
export async function appendLine(path: string, line: string | Buffer): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  await endTornLine(path);
  await appendFile(path, line, { mode: 0o600 });
}

/**
 * Call this before appending a line in any other way. A killed program or a full disk can leave half a
 * line at the end of the file, which would make the next one unreadable too.
 */
export async function endTornLine(path: string): Promise<void> {
  const file = await open(path).catch(() => undefined);
  if (!file) return;
  let lastByte = LINE_FEED;
  try {
    const { size } = await file.stat();
    if (size > 0) lastByte = (await file.read(Buffer.alloc(1), 0, 1, size - 1)).buffer[0] ?? 0;
  } finally {
    await file.close();
  }
  if (lastByte !== LINE_FEED) await appendFile(path, '\n');
}
