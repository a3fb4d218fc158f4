import { mkdir, readFile, writeFile } from 'node:fs/promises';

/** How handoff files are read and written. Whatever fails is raised with a message. */
export interface HandoffWriter {
  /** With every missing parent; an existing folder is fine. */
  ensureDir(path: string): Promise<void>;
  /** Replaces the whole content. */
  writeFile(path: string, text: string): Promise<void>;
  readFile(path: string): Promise<string>;
}

export const handoffWriter: HandoffWriter = {
  async ensureDir(path) {
    await mkdir(path, { recursive: true });
  },
  writeFile: (path, text) => writeFile(path, text, 'utf8'),
  readFile: (path) => readFile(path, 'utf8'),
};
