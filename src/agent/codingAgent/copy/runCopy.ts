/**
 * A run works in a copy of the engineer's worktree. What commands can write is only ever opened inside
 * their sandbox. What comes out are commits, which git has checked.
 */
import { existsSync } from 'node:fs';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';

import { runSafeGit } from '../git/safeGit.ts';
import { settingsForCommands } from '../sandbox/gitSettings.ts';
import { copyFolder, makeRunFolders, openMark, removeRunFolders } from '../sandbox/runFolders.ts';
import { openSandbox, type RunSandbox } from '../sandbox/runSandbox.ts';
import { findFormerRun, moveFormerRun } from './formerRun.ts';
import { handOverParts, readParts } from './parts.ts';
import { lenders, lentFolders } from './prepareCopy.ts';
import type { State } from './state.ts';

export interface RunCopy {
  /** The copy's folder, as commands see it. */
  readonly root: string;
  readonly sandbox: RunSandbox;
  /**
   * Brings in what the engineer has changed. Has to come before anything that uses the copy's files.
   * Returns whether anything has come in since the last call.
   */
  takeIn(): Promise<boolean>;
  /** Reads what the copy contains now. */
  read(): Promise<State>;
  /** Brings out the run's commits and its unfinished work, for whenever the engineer may look. */
  handOut(): Promise<unknown>;
  /** The same, but only if something has been committed since the last time. */
  handOutCommits(): Promise<void>;
  /** Returns what the engineer and the agent have to know and haven't been told yet. */
  takeNotes(): string[];
  /** Brings everything out and ends the sandbox. Never rejects. */
  close(): Promise<void>;
  /** Ends the sandbox and deletes the copy, with anything that only it has. Never rejects. */
  discard(): Promise<void>;
}

interface CopyOptions {
  readonly worktree: string;
  readonly hidden?: readonly string[];
  readonly sandboxExec?: string | undefined;
  readonly shellPath?: string | undefined;
}

/** Rejects if there is no worktree, or if no copy of it can be made. */
export async function openCopy({
  worktree,
  hidden = [],
  ...options
}: CopyOptions): Promise<RunCopy> {
  const root = await realpath(worktree).catch(() => {
    throw new Error(`The worktree ${worktree} is missing.`);
  });
  const former = await findFormerRun(root);
  const engineersHome = await realpath(homedir());
  const folders = await makeRunFolders({ ...options, engineersHome, worktree: root });
  if (former) {
    await moveFormerRun(root, former, folders.copy);
    await runSafeGit(root, ['reset', '-q', '--hard']);
  }
  const spare = await mkdtemp(join(await realpath(tmpdir()), 'kelvo-coding-index-'));
  const parts = await readParts(root, spare);
  const { settings } = parts.at(-1)!.worktree;
  const sandbox = await openSandbox({
    ...options,
    folders,
    lent: parts.flatMap(({ original }) => lentFolders(original)),
    hidden: [...hidden, root, ...parts.flatMap(({ original }) => lenders(original))],
    git: await settingsForCommands(root, folders.engineersHome, settings),
  });
  let hasTakenIn = false;
  const notes = new Set<string>();
  const told = new Set<string>();

  async function end(): Promise<void> {
    await sandbox.close();
    await rm(spare, { recursive: true, force: true });
  }

  const handOver = await handOverParts({
    sandbox,
    root,
    parts,
    isFormer: former !== undefined,
    tell: (note) => void notes.add(note),
    onTakenIn: () => void (hasTakenIn = true),
  }).catch(async (error) => {
    await end();
    throw error;
  });
  let closed: Promise<void> | undefined;

  return {
    root: folders.copy,
    sandbox,
    async takeIn() {
      await handOver.takeIn();
      const isNew = hasTakenIn;
      hasTakenIn = false;
      return isNew;
    },
    read: handOver.read,
    handOut: handOver.handOut,
    async handOutCommits() {
      await handOver.handOutCommits();
    },
    takeNotes() {
      const unread = [...notes].filter((note) => !told.has(note));
      unread.forEach((note) => told.add(note));
      return unread;
    },
    close: () => (closed ??= handOver.finish().then(end)),
    discard: () => (closed ??= end().then(() => discardCopy(root, options.sandboxExec))),
  };
}

/**
 * Brings out what a run has left in its copy, for example because the program was killed. Returns what
 * the engineer has to know. Rejects if the work has to stay there. Must not be called while a run works
 * there.
 */
export async function recoverWork(options: CopyOptions): Promise<string[]> {
  const { worktree } = options;
  const mark = openMark(copyFolder(await realpath(homedir()), await placeOf(worktree)));
  if (!existsSync(mark) && !(await findFormerRun(worktree))) return [];
  if (!existsSync(worktree)) {
    throw new Error(
      `The agent's latest work is only in its copy, because the worktree ${worktree} is missing. Put it back first, or delete the session with this work.`,
    );
  }
  const left = await openCopy(options);
  await left.close();
  const notes = left.takeNotes();
  if (!existsSync(mark)) return notes;
  throw new Error(notes.join(' ') || "The last run's work can't be brought to the worktree now.");
}

/** Deletes the copy in which the runs of a worktree have worked, with everything in it. */
export async function discardCopy(worktree: string, sandboxExec?: string): Promise<void> {
  await removeRunFolders(await realpath(homedir()), await placeOf(worktree), sandboxExec);
}

/** Returns a worktree's path without links, also if it is gone. */
async function placeOf(worktree: string): Promise<string> {
  const parent = dirname(worktree);
  return await realpath(worktree).catch(async () =>
    join(await realpath(parent).catch(() => parent), basename(worktree)),
  );
}
