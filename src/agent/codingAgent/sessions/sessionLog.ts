import {
  appendFileSync,
  closeSync,
  fstatSync,
  mkdirSync,
  openSync,
  readSync,
  rmSync,
} from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { isRecord, parseJson } from '../../../shared/input.ts';
import type { CodingStepEvent } from '../record/codingStep.ts';

/** The log of every step of every session. It is kept only on this machine. */
export interface SessionLog {
  /**
   * Throws if the ref can't be a file's name. A failed write is only logged, because it must not end
   * the run.
   */
  append(ref: string, event: CodingStepEvent): void;
  /** Returns the steps in order, or an empty list if there is nothing to read. */
  read(ref: string): Promise<CodingStepEvent[]>;
  remove(ref: string): void;
}

export const sessionLogDir = (userData: string): string => join(userData, 'coding-sessions');

/**
 * Returns whether this can be a session's ref. The phone chooses refs, and they become file names, so
 * this has to be checked before anything is created for one.
 */
export function isSessionRef(ref: string): boolean {
  return /^[A-Za-z0-9_-]{1,128}$/.test(ref);
}

export function createSessionLog(folder: string): SessionLog {
  /** The files whose last line is known to be complete. */
  const whole = new Set<string>();
  /**
   * Steps that still have to be written. A command that changes thousands of files causes as many steps
   * at once, and they are written together.
   */
  const waiting = new Map<string, CodingStepEvent[]>();

  function fileOf(ref: string): string {
    if (!isSessionRef(ref)) throw new Error(`Invalid session ref: ${ref}`);
    return join(folder, `${ref}.jsonl`);
  }

  function write(ref: string): void {
    const events = waiting.get(ref) ?? [];
    waiting.delete(ref);
    if (events.length === 0) return;
    const file = fileOf(ref);
    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      const start = !whole.has(ref) && endsMidLine(file) ? '\n' : '';
      const lines = events.map((event) => `${JSON.stringify(event)}\n`);
      appendFileSync(file, start + lines.join(''), { mode: 0o600 });
      whole.add(ref);
    } catch (error) {
      whole.delete(ref);
      const what = `[coding-agent] SESSION LOG WRITE FAILED for ${ref} (seq ${events[0]?.seq}):`;
      console.error(what, errorText(error));
    }
  }

  return {
    append(ref, event) {
      fileOf(ref);
      const events = waiting.get(ref);
      if (events) events.push(event);
      else {
        waiting.set(ref, [event]);
        // Runs before the program does anything else, so that a kill loses no step that somebody has
        // seen.
        queueMicrotask(() => write(ref));
      }
    },

    async read(ref) {
      try {
        write(ref);
        const lines = (await readFile(fileOf(ref), 'utf8')).split('\n');
        return lines.map(parseJson).filter(isRecord) as unknown as CodingStepEvent[];
      } catch {
        return [];
      }
    },

    remove(ref) {
      waiting.delete(ref);
      whole.delete(ref);
      try {
        rmSync(fileOf(ref), { force: true });
      } catch (error) {
        console.error(`[coding-agent] SESSION LOG DELETE FAILED for ${ref}:`, errorText(error));
      }
    },
  };
}

/**
 * Returns whether the file ends with an incomplete line. A killed program can leave one, and the next
 * line would be lost with it.
 */
function endsMidLine(file: string): boolean {
  let handle: number;
  try {
    handle = openSync(file, 'r');
  } catch {
    return false;
  }
  try {
    const { size } = fstatSync(handle);
    const last = Buffer.alloc(1, '\n');
    if (size > 0) readSync(handle, last, 0, 1, size - 1);
    return last.toString() !== '\n';
  } finally {
    closeSync(handle);
  }
}
