import { copyFileSync, existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';

import Database from 'better-sqlite3';

import type { MeetingsDeps } from '../../core/meetings/archive.ts';
import { openDatabase } from '../../data/memory/database.ts';
import { createLocalStore } from '../../data/memory/localStore.ts';
import { errorText } from '../../shared/errors.ts';
import type { MemoryTarget } from './memoryTarget.ts';

/** A memory as it was at one moment, for runs that must neither change it nor see each other's notes. */
export interface MemorySnapshot {
  /** Runs the work on a separate copy, which is deleted afterwards. */
  withCopy<Result>(work: (memory: MeetingsDeps) => Promise<Result>): Promise<Result>;
}

const COPIES = /^copies-(\d+)-/;

/**
 * Creates a folder next to the memory, where the copies are protected just as well. Temporary files
 * could be read by the coding agent's commands. The folder is deleted when the tool exits or, if the
 * tool was killed, by the next one.
 */
function newCopyFolder(parent: string): string {
  for (const name of readdirSync(parent)) {
    const owner = COPIES.exec(name)?.[1];
    if (owner && !isRunning(Number(owner))) {
      rmSync(join(parent, name), { recursive: true, force: true });
    }
  }
  const folder = mkdtempSync(join(parent, `copies-${process.pid}-`));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** Copies the memory as it is now. The engineer's program may have it open, and isn't disturbed. */
export async function snapshotMemory({
  db: storeFile,
  userId,
}: MemoryTarget): Promise<MemorySnapshot> {
  if (!existsSync(storeFile)) throw new Error(`there is no memory at ${storeFile}`);
  const folder = newCopyFolder(dirname(storeFile));
  const snapshot = join(folder, 'snapshot.db');
  const original = new Database(storeFile, { readonly: true });
  try {
    // An empty file would look like a memory without meetings.
    original.prepare('SELECT 1 FROM memory_records LIMIT 1').get();
    await original.backup(snapshot);
  } catch (error) {
    const reason = errorText(error);
    throw new Error(`${storeFile} can't be read as a memory: ${reason}`, { cause: error });
  } finally {
    original.close();
  }
  let copies = 0;
  return {
    async withCopy(work) {
      const file = join(folder, `copy-${(copies += 1)}.db`);
      copyFileSync(snapshot, file);
      const db = openDatabase(file);
      try {
        return await work({ db, store: createLocalStore(db), userId });
      } finally {
        db.close();
        rmSync(file, { force: true });
      }
    },
  };
}
