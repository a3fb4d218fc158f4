import { chmod, mkdir, readFile, realpath, stat } from 'node:fs/promises';

import { replaceFile } from '../../shared/settingsFile.ts';

/** How handoff files are read and written. Rejects with a message if anything fails. */
export interface HandoffWriter {
  /** Creates all missing parents. An existing folder is fine. */
  ensureDir(path: string): Promise<void>;
  /** Replaces the whole content in one step, so that a crash or a full disk leaves the old notes. */
  writeFile(path: string, text: string): Promise<void>;
  readFile(path: string): Promise<string>;
}

export const handoffWriter: HandoffWriter = {
  async ensureDir(path) {
    await mkdir(path, { recursive: true });
  },
  async writeFile(path, text) {
    // The engineer may keep the notes somewhere else, with a link here.
    const file = await realpath(path).catch(() => path);
    const old = await stat(file).catch(() => undefined);
    const mode = (old?.mode ?? 0o666) & 0o777;
    await replaceFile(file, text, mode);
    // A strict umask closes new files, but whoever could read the old notes still can.
    if (old) await chmod(file, mode);
  },
  readFile: (path) => readFile(path, 'utf8'),
};
