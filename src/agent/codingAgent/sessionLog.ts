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

import { errorText } from '../../shared/errors.ts';
import { isRecord, parseJson } from '../../shared/input.ts';
import type { CodingStepEvent } from './codingStep.ts';

/** Every step of every session, on this machine alone. */
export interface SessionLog {
  /** Throws for a ref that can't name a file. A write that fails is logged: it must not end the run. */
  append(ref: string, event: CodingStepEvent): void;
  /** In order; empty when there is nothing to read. */
  read(ref: string): Promise<CodingStepEvent[]>;
  remove(ref: string): void;
}

export const sessionLogDir = (userData: string): string => join(userData, 'coding-sessions');

/** The phone chooses refs, and they become file names: ask before anything is made for one. */
export function isSessionRef(ref: string): boolean {
  return /^[A-Za-z0-9_-]{1,128}$/.test(ref);
}

export function createSessionLog(folder: string): SessionLog {
  /** The files whose last line is known to be whole. */
  const whole = new Set<string>();
  /** A command that changes thousands of files brings as many steps at a time: they go out together. */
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
      const start = !whole.has(ref) && endsTorn(file) ? '\n' : '';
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
        // Before the program turns to anything else: a kill loses no step that somebody saw.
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

/** A killed program can leave half a line, and the next one would be lost with it. */
function endsTorn(file: string): boolean {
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
