import { randomUUID } from 'node:crypto';
import { mkdir, open, readFile, rename, rm } from 'node:fs/promises';
import { basename, dirname } from 'node:path';

import { parseJson } from './input.ts';
import { createQueue } from './queue.ts';

/** A small JSON file that only its owner can read, and that is always complete on disk. */
export interface SettingsFile {
  /** Returns what is stored, or undefined if there is nothing. Never fails. */
  load(): Promise<unknown>;
  /** Replaces the whole file. Saves run one at a time, in the order of the calls. */
  save(value: unknown): Promise<void>;
}

interface SettingsFileOptions {
  /** Indents the JSON in files that people read. */
  readonly indent?: number | undefined;
  /** For files without secrets. */
  readonly mode?: number;
  /** Returns false for JSON that can't be what was saved. Such a file counts as unreadable. */
  readonly isValid?: ((value: unknown) => boolean) | undefined;
  /** The value to use for a file that exists but can't be read. Defaults to undefined. */
  readonly ifUnreadable?: unknown;
}

export function createSettingsFile(path: string, options: SettingsFileOptions = {}): SettingsFile {
  const { isValid = (value) => value !== undefined } = options;
  const inOrder = createQueue();
  // A file that couldn't be read may still contain what somebody needs, so no save may destroy it.
  let unread = false;
  return {
    async load() {
      let value: unknown;
      try {
        value = parseJson(await readFile(path, 'utf8'));
        unread = !isValid(value);
      } catch (error) {
        unread = (error as NodeJS.ErrnoException).code !== 'ENOENT';
      }
      if (!unread) return value;
      console.warn(`[settings] ${basename(path)} can't be read, so its settings are ignored`);
      return options.ifUnreadable;
    },
    save(value) {
      const text = JSON.stringify(value, null, options.indent);
      return inOrder(async () => {
        await replaceFile(path, text, options.mode, unread ? `${path}.damaged` : undefined);
        unread = false;
      });
    },
  };
}

/**
 * Puts a file in place in one step, so that a crash at any moment leaves either the old content or the
 * new. `mode` is that of the new file, and defaults to owner-only. If `oldPath` is given, the old file
 * is moved there once the new one is complete. On a full disk the old file stays, and with it the value
 * that it counts as.
 */
export async function replaceFile(
  path: string,
  content: string | Uint8Array,
  mode = 0o600,
  oldPath?: string,
): Promise<void> {
  const folder = dirname(path);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    const file = await open(temporary, 'wx', mode);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    if (oldPath) await rename(path, oldPath).catch(() => undefined);
    await rename(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}
