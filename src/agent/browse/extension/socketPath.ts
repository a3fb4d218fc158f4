import { lstatSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';

/** The system's limit is one byte higher, for the terminator. */
const SOCKET_PATH_MAX = 103;

/**
 * Returns the path of the socket on which the program and the browser's messaging host meet. It is in
 * the program's own folder, or in another folder of the same user if that path is too long.
 */
export function resolveSocketPath(userDataDir: string): string {
  const preferred = join(userDataDir, 'browse-bridge', 'bridge.sock');
  if (Buffer.byteLength(preferred) <= SOCKET_PATH_MAX) return preferred;
  const uid = process.getuid?.() ?? 0;
  const folder = `/tmp/kelvo-browse-${uid}`;
  try {
    mkdirSync(folder, { mode: 0o700 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
  // Somebody else may have created it first, in order to listen.
  const found = lstatSync(folder);
  if (!found.isDirectory() || found.uid !== uid) {
    throw new Error(`refusing bridge dir ${folder}: not a directory owned by this user`);
  }
  return join(folder, 'bridge.sock');
}
