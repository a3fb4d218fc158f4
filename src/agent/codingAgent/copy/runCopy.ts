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
import type { CodingSessionRecord } from '../record/codingSession.ts';
import { readGitSettings } from '../sandbox/gitSettings.ts';
import { makeRunFolders, openMark, removeCopy, type RunFolders } from '../sandbox/runFolders.ts';
import { openSandbox, type RunSandbox, type ScriptOptions } from '../sandbox/runSandbox.ts';
import { lastRef, runName } from './branches.ts';
import { copyCheckout, engineersCheckout } from './checkout.ts';
import { commonFolderOf, findFormerRun, moveFormerRun } from './formerRun.ts';
import { createHandOver, type HandOver, keepState } from './handOver.ts';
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
  const folders = await foldersFor(root);
  const former = await findFormerRun(root);
  if (former) await moveFormerRun(root, former, folders.copy);
  const spare = await mkdtemp(join(await realpath(tmpdir()), 'kelvo-coding-index-'));
  const engineers = await engineersCheckout(root, join(spare, 'index'));
  if (former) await engineers.run('git reset -q --hard');
  const [original, settings] = await Promise.all([
    readOriginal(engineers),
    readGitSettings(root, folders.engineersHome),
  ]);
  const sandbox = await openSandbox({
    ...options,
    folders,
    lent: original.objects,
    git: settings,
  });
  const copy = copyCheckout(sandbox);
  const notes = new Set<string>();
  const told = new Set<string>();
  const name = runName(basename(root));
  const parts = { copy, worktree: engineers, root, name, objects: original.objects };
  const handOverFrom = (last: State, branch: string) =>
    createHandOver({ ...parts, last, branch, tell: (note) => void notes.add(note) });

  const open = openMark(folders.copy);

  /** From here on, the copy can contain work that the engineer doesn't have. */
  async function beginFrom(state: State): Promise<HandOver> {
    await keepState(engineers, name, state);
    await writeFile(open, original.branch);
    return handOverFrom(state, original.branch);
  }

  async function begin(): Promise<HandOver> {
    if (former) await beginFrom(await readState(engineers));
    if (existsSync(open)) {
      // The program was killed while the last run was working, or git refused its work.
      const last = await findState(engineers, lastRef(name));
      const cutOff = handOverFrom(last, await readFile(open, 'utf8'));
      if (!(await cutOff.finish())) return cutOff;
    }
    if (former) await copy.run('rm -rf .git');
    const theirs = await readState(engineers);
    await prepareCopy(copy, engineers, root, original, theirs);
    return await beginFrom(theirs);
  }

  async function end(): Promise<void> {
    await sandbox.close();
    await rm(spare, { recursive: true, force: true });
  }

  async function close(): Promise<void> {
    try {
      if (await handOver.finish()) await rm(open, { force: true });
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

async function foldersFor(root: string): Promise<RunFolders> {
  const former = await findFormerRun(root);
  const common = former ? await commonFolderOf(former) : await commonFolder(root);
  return await makeRunFolders(await realpath(homedir()), common, root);
}

/**
 * Brings out what a run has left in its copy, for example because the program was killed. Returns what the engineer has
 * to know. Rejects if the work has to stay there. Must not be called while a run works there.
 */
export async function recoverWork(options: CopyOptions): Promise<string[]> {
  const root = await realpath(options.worktree).catch(() => undefined);
  if (root === undefined) return [];
  const { copy } = await foldersFor(root);
  if (!existsSync(openMark(copy)) && !(await findFormerRun(root))) return [];
  const left = await openCopy(options);
  await left.close();
  const notes = left.takeNotes();
  if (!existsSync(openMark(copy))) return notes;
  throw new Error(notes.join(' ') || "The last run's work can't be brought to the worktree now.");
}

/** Deletes the copy in which a session's runs have worked, with everything in it. */
export async function discardCopy(
  { repoPath, worktreePath }: Pick<CodingSessionRecord, 'repoPath' | 'worktreePath'>,
  sandboxExec?: string,
): Promise<void> {
  // Either of them may be gone.
  const repository = [repoPath, worktreePath].find((path) => path !== null && existsSync(path));
  if (!repository) return;
  const home = await realpath(homedir());
  await removeCopy(home, await commonFolder(repository), worktreePath, sandboxExec);
}

const commonFolder = async (repository: string): Promise<string> =>
  (
    await runSafeGit(repository, ['rev-parse', '--path-format=absolute', '--git-common-dir'])
  ).trimEnd();
