/**
 * A run works in a copy of the engineer's worktree. What commands can write is only ever opened inside their sandbox.
 * What comes out are commits, which git has checked.
 */
import { existsSync } from 'node:fs';
import { mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { basename, join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { runSafeGit } from '../git/safeGit.ts';
import { readGitSettings } from '../sandbox/gitSettings.ts';
import { makeRunFolders } from '../sandbox/runFolders.ts';
import { openSandbox, type RunSandbox, type ScriptOptions } from '../sandbox/runSandbox.ts';
import { copyCheckout, engineersCheckout } from './checkout.ts';
import { createHandOver, type HandOver, keepState, lastRef } from './handOver.ts';
import { prepareCopy, readOriginal } from './prepareCopy.ts';
import { findState, readState, type State } from './state.ts';

export interface RunCopy {
  /** The copy's folder, as commands see it. */
  readonly root: string;
  readonly sandbox: RunSandbox;
  /** Runs git in the copy, inside the sandbox, and returns its output. Rejects with git's message. */
  readonly git: Git;
  /** Brings in what the engineer has changed. Has to come before anything that uses the copy's files. */
  takeIn(): Promise<void>;
  /** Brings out the run's commits and its unfinished work, for whenever the engineer may look. */
  handOut(): Promise<unknown>;
  /** The same, but only if something has been committed since the last time. */
  handOutCommits(): Promise<void>;
  /** Returns what the engineer and the agent have to know and haven't been told yet. */
  takeNotes(): string[];
  /** Brings everything out and ends the sandbox. Never rejects. */
  close(): Promise<void>;
}

export type Git = (
  args: readonly string[],
  options?: Omit<ScriptOptions, 'args'>,
) => Promise<string>;

interface CopyOptions {
  readonly worktree: string;
  readonly hidden?: readonly string[];
  readonly sandboxExec?: string | undefined;
  readonly shellPath?: string | undefined;
}

/** Rejects if there is no worktree, or if no copy of it can be made. */
export async function openCopy({ worktree, ...options }: CopyOptions): Promise<RunCopy> {
  const root = await realpath(worktree).catch(() => {
    throw new Error(`The worktree ${worktree} is missing.`);
  });
  const spare = await mkdtemp(join(await realpath(tmpdir()), 'kelvo-coding-index-'));
  const engineers = await engineersCheckout(root, join(spare, 'index'));
  const home = await realpath(homedir());
  const [original, common, settings] = await Promise.all([
    readOriginal(engineers),
    runSafeGit(root, ['rev-parse', '--path-format=absolute', '--git-common-dir']),
    readGitSettings(root, home),
  ]);
  const folders = await makeRunFolders(home, common.trimEnd(), root);
  const sandbox = await openSandbox({
    ...options,
    folders,
    lent: original.objects,
    git: settings,
  });
  const copy = copyCheckout(sandbox);
  const notes = new Set<string>();
  const told = new Set<string>();
  const name = `kelvo/${basename(root)}`;
  const parts = { copy, worktree: engineers, root, name, objects: original.objects };
  const handOverFrom = (last: State, branch: string) =>
    createHandOver({ ...parts, last, branch, tell: (note) => void notes.add(note) });

  async function begin(): Promise<HandOver> {
    const open = openFile(folders.copy);
    if (existsSync(open)) {
      // The program was killed while the last run was working, or git refused its work.
      const last = await findState(engineers, lastRef(name));
      const cutOff = handOverFrom(last, await readFile(open, 'utf8'));
      if (!(await cutOff.finish())) return cutOff;
    }
    const theirs = await readState(engineers);
    await prepareCopy(copy, engineers, root, original, theirs);
    await keepState(engineers, name, theirs);
    await writeFile(open, original.branch);
    return handOverFrom(theirs, original.branch);
  }

  async function end(): Promise<void> {
    await sandbox.close();
    await rm(spare, { recursive: true, force: true });
  }

  async function close(): Promise<void> {
    try {
      if (await handOver.finish()) await rm(openFile(folders.copy), { force: true });
    } catch (error) {
      // The next run tries again.
      console.error('[coding-agent] work stays in its copy:', errorText(error));
    }
    await end();
  }
  let closed: Promise<void> | undefined;

  const handOver = await begin().catch(async (error) => {
    await end();
    throw error;
  });

  return {
    root: folders.copy,
    sandbox,
    git: (args, more) => copy.run('git "$@"', { ...more, args }),
    takeIn: handOver.takeIn,
    handOut: handOver.handOut,
    handOutCommits: handOver.handOutCommits,
    takeNotes() {
      const unread = [...notes].filter((note) => !told.has(note));
      unread.forEach((note) => told.add(note));
      return unread;
    },
    close: () => (closed ??= close()),
  };
}

/** Exists while the copy may contain work that the engineer doesn't have. Contains the branch's name. */
const openFile = (copy: string) => `${copy}.open`;
