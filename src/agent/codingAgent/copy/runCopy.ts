/**
 * A run works in a copy of the engineer's worktree. What commands can write is only ever opened inside
 * their sandbox. What comes out are commits, which git has checked.
 */
import { existsSync } from 'node:fs';
import { readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import {
  type Copy,
  copyCheckout,
  engineersCheckout,
  OUTERMOST,
  type Worktree,
} from '../checkout/checkout.ts';
import { quotedPath } from '../checkout/quotedPath.ts';
import type { State } from '../checkout/state.ts';
import { findSubmodules, type Submodule } from '../git/submodules.ts';
import { settingsForCommands } from '../sandbox/gitSettings.ts';
import { copyFolder, makeRunFolders, openMark, removeRunFolders } from '../sandbox/runFolders.ts';
import { openSandbox, type RunSandbox } from '../sandbox/runSandbox.ts';
import { blobNames } from './blobNames.ts';
import { runName } from './branches.ts';
import { openPair } from './openPair.ts';
import {
  alternateRepositories,
  alternateFolders,
  type Original,
  readOriginal,
} from './original.ts';
import type { Pair } from './pair.ts';
import { reasonOf } from './reasonOf.ts';
import { passOnCommits } from './submoduleCommits.ts';
import { finishPair, readOurs, syncPair } from './sync.ts';

export interface RunCopy {
  /** The copy's folder, as commands see it. */
  readonly root: string;
  readonly sandbox: RunSandbox;
  /** Runs a script of Kelvo's own in the copy, and returns its output. Rejects with its message. */
  readonly run: Copy['run'];
  /** Reads what the copy contains now. The next `sync` relies on it, so no command may run in between. */
  read(): Promise<State>;
  /**
   * Brings the copy and the engineer's worktree together. Has to come after each command, and with
   * `isQuick` before each, which only does something if the engineer has. Returns whether any of their
   * changes have come in.
   */
  sync(isQuick?: boolean): Promise<boolean>;
  /** Has to be called when a tool has written a file, because git may ignore it. */
  noteWritten(path: string, content: string | Buffer): void;
  /** Returns what the engineer and the agent have to know and haven't been told yet. */
  takeNotes(): string[];
  /**
   * Brings everything out as soon as nobody uses the copy any more, and ends the sandbox. What isn't out
   * after two minutes stays in the copy. Never rejects.
   */
  close(isIdle?: Promise<unknown>): Promise<void>;
  /** Ends the sandbox and deletes the copy, with anything that only it has. Never rejects. */
  discard(): Promise<void>;
}

/** A command can make git work forever. What isn't out by then stays in the copy. */
const FINISH_MS = 2 * 60_000;

/** What the mark says if no command has run, so that git may work there without a sandbox. */
const UNGUARDED = 'unguarded';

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
  const engineersHome = await realpath(homedir());
  const folders = await makeRunFolders({ ...options, engineersHome, worktree: root });
  const parts = await readParts(root);
  const outermost = parts.at(-1)!;
  const sandbox = await openSandbox({
    ...options,
    folders,
    alternates: parts.flatMap(({ original }) => alternateFolders(original)),
    hidden: [...hidden, root, ...parts.flatMap(({ original }) => alternateRepositories(original))],
    git: await settingsForCommands(root, folders.engineersHome, outermost.worktree.settings),
  });
  const notes = new Set<string>();
  const told = new Set<string>();
  const mark = openMark(folders.copy);
  const pairs: Pair[] = [];
  const main = () => pairs.at(-1)!;

  async function open(): Promise<void> {
    const hasWork = existsSync(mark);
    if (hasWork && !sandbox.isGuarded && (await readFile(mark, 'utf8')) !== UNGUARDED) {
      throw new Error("The agent's latest work stays in its copy until the sandbox works again.");
    }
    // The outer ones come first, because their folders contain the others.
    for (const part of parts.toReversed()) {
      const copy = copyCheckout(sandbox, part, part.worktree.filters);
      const tell = (note: string) => void notes.add(part.path ? `In ${part.path}: ${note}` : note);
      const name = runName(basename(root));
      pairs.unshift(await openPair({ ...part, copy, name, tell }, hasWork));
    }
    // From here on, the copy can contain work that the engineer doesn't have.
    await writeFile(mark, sandbox.isGuarded ? '' : UNGUARDED);
    if (hasWork) await sync();
  }

  /** The inner ones come first, because the outer ones name their commits. */
  async function sync(isQuick = false): Promise<boolean> {
    let hasNews = false;
    for (const pair of pairs) {
      if (await isThere(pair)) hasNews = (await syncPair(pair, isQuick)) || hasNews;
    }
    return hasNews;
  }

  /** Returns whether a submodule is still in its place. Only the end of the run decides what becomes of it. */
  const isThere = async (pair: Pair): Promise<boolean> =>
    pair === main() ||
    (await pair.copy.run('true').then(
      () => true,
      () => false,
    ));

  /** Puts the last commit of a submodule that a command has removed or moved in a folder of its own. */
  async function findLost(pair: Pair, part: Part): Promise<void> {
    if (await isThere(pair)) return;
    const path = join('.git/kelvo-lost', part.path);
    await main().copy.run('mkdir -p "$1"', { args: [path] });
    pair.copy = copyCheckout(sandbox, { ...part, path }, part.worktree.filters);
    await pair.copy.run('git reset -q --hard');
  }

  async function finish(): Promise<void> {
    try {
      for (const [at, pair] of pairs.entries()) {
        await findLost(pair, parts[at]!);
        await finishPair(pair);
      }
      if (pairs.length > 1) await passOnCommits(root);
      if (pairs.every(({ isOut }) => isOut)) await rm(mark, { force: true });
    } catch (error) {
      // The next run tries it again.
      console.error('[coding-agent] work stays in its copy:', errorText(error));
      notes.add(`The agent's latest work stays in its copy for now: ${reasonOf(error)}`);
    }
  }

  async function end(): Promise<void> {
    parts.forEach(({ worktree: each }) => each.close());
    await sandbox.close();
  }

  await open().catch(async (error) => {
    await end();
    throw error;
  });
  let closed: Promise<void> | undefined;

  return {
    root: folders.copy,
    sandbox,
    run: main().copy.run,
    read: async () => (main().latest = await readOurs(main())).state,
    sync,
    noteWritten(path, content) {
      const { written, memory } = main();
      written.set(quotedPath(path), blobNames(content, memory.last.id));
    },
    takeNotes() {
      const unread = [...notes].filter((note) => !told.has(note));
      unread.forEach((note) => told.add(note));
      return unread;
    },
    close(isIdle = Promise.resolve()) {
      // Whatever is still running then fails.
      const limit = setTimeout(() => void end(), FINISH_MS);
      closed ??= isIdle.then(finish).then(end);
      return closed.finally(() => clearTimeout(limit));
    },
    discard: () => (closed ??= end().then(() => discardCopy(root, options.sandboxExec))),
  };
}

interface Part extends Submodule {
  readonly worktree: Worktree;
  readonly original: Original;
}

/** Returns the worktree and the submodules that are checked out there, the innermost first. */
async function readParts(root: string): Promise<Part[]> {
  const readPart = async (each: Submodule): Promise<Part> => {
    const worktree = await engineersCheckout(join(root, each.path));
    return { ...each, worktree, original: await readOriginal(worktree) };
  };
  const outermost = await readPart(OUTERMOST);
  const submodules = await findSubmodules(root);
  return [...(await Promise.all(submodules.toReversed().map(readPart))), outermost];
}

/**
 * Brings out what a run has left in its copy, for example because the program was killed. Returns what
 * the engineer has to know. Rejects if the work has to stay there. Must not be called while a run works
 * there.
 */
export async function recoverWork(options: CopyOptions): Promise<string[]> {
  const { worktree } = options;
  const mark = openMark(copyFolder(await realpath(homedir()), await placeOf(worktree)));
  if (!existsSync(mark)) return [];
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
