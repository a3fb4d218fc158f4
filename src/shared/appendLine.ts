import { appendFile, mkdir, open } from 'node:fs/promises';
import { dirname } from 'node:path';

const LINE_FEED = 10;

/** Adds a line, with its end, to a file that only its owner can read. */
export async function appendLine(path: string, line: string | Buffer): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  await endTornLine(path);
  await appendFile(path, line, { mode: 0o600 });
}

/**
 * Call it before a line is appended in another way. A killed program or a full disk can leave half a line
 * at the end of the file, and the next one would be lost with it.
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
