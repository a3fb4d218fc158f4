/**
 * A run works in a copy of the engineer's worktree. What commands can write is only ever opened inside their sandbox.
 * What comes out are commits, which git has checked.
 */
import { existsSync } from 'node:fs';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { basename, join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { runSafeGit } from '../git/safeGit.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import { readGitSettings } from '../sandbox/gitSettings.ts';
import { makeRunFolders, openMark, removeCopy, type RunFolders } from '../sandbox/runFolders.ts';
import { openSandbox, type RunSandbox, type ScriptOptions } from '../sandbox/runSandbox.ts';
import { lastRef, runName } from './branches.ts';
import { copyCheckout, type Submodule } from './checkout.ts';
import { commonFolderOf, findFormerRun, moveFormerRun } from './formerRun.ts';
import { createHandOver, type HandOver, keepState } from './handOver.ts';
import { keepOpenParts, type Part, readOpenParts, readPart, readParts } from './parts.ts';
import { lentFolders, prepareCopy } from './prepareCopy.ts';
import { copyEmptyState, findState, readState, type State } from './state.ts';
import { addFromCopy, passOnCommits } from './worktreeSubmodules.ts';

export interface RunCopy {
  /** The copy's folder, as commands see it. */
  readonly root: string;
  readonly sandbox: RunSandbox;
  /** Runs git in the copy, inside the sandbox, and returns its output. Rejects with git's message. */
  readonly git: Git;
  /**
   * Brings in what the engineer has changed. Has to come before anything that uses the copy's files. Returns
   * whether anything has come in since the last call.
   */
  takeIn(): Promise<boolean>;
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
  if (former) await runSafeGit(root, ['reset', '-q', '--hard']);
  const spare = await mkdtemp(join(await realpath(tmpdir()), 'kelvo-coding-index-'));
  const [parts, settings] = await Promise.all([
    readParts(root, spare),
    readGitSettings(root, folders.engineersHome),
  ]);
  const sandbox = await openSandbox({
    ...options,
    folders,
    lent: parts.flatMap(({ original }) => lentFolders(original)),
    git: settings,
  });
  let hasTakenIn = false;
  const notes = new Set<string>();
  const told = new Set<string>();
  const name = runName(basename(root));
  const copyOf = (part: Part) => copyCheckout(sandbox, part, part.worktree.filters);

  function handOverFrom(part: Part, last: State, branch: string): HandOver {
    const { path, worktree: engineers } = part;
    return createHandOver({
      copy: copyOf(part),
      repository: copyCheckout(sandbox, { ...part, path: '' }),
      worktree: engineers,
      root: join(root, path),
      name,
      original: { ...part.original, branch },
      last,
      onTakenIn: () => void (hasTakenIn = true),
      tell: (note) => void notes.add(path ? `In ${path}: ${note}` : note),
    });
  }

  const open = await readOpenParts(folders.copy);

  async function beginFrom(part: Part, state: State): Promise<HandOver> {
    await keepState(part.worktree, name, state);
    open.set(part.path, part.original.branch);
    return handOverFrom(part, state, part.original.branch);
  }

  /** Returns how each part is handed over, the innermost first. */
  async function begin(): Promise<Map<Part, HandOver>> {
    const handOvers = new Map<Part, HandOver>();
    const outermost = parts.at(-1)!;
    if (former) {
      await beginFrom(outermost, await readState(outermost.worktree));
      await keepOpenParts(folders.copy, open);
    }
    for (const part of parts) {
      const branch = open.get(part.path);
      if (branch === undefined) continue;
      // The program was killed while the last run was working, or git refused its work.
      const last = await findState(part.worktree, lastRef(name));
      const cutOff = handOverFrom(part, last, branch);
      if (!(await cutOff.finish())) handOvers.set(part, cutOff);
    }
    const left = new Set(Array.from(handOvers.keys(), ({ path }) => path));
    for (const path of open.keys()) if (!left.has(path)) open.delete(path);
    await keepOpenParts(folders.copy, open);
    if (former) await copyOf(outermost).run('rm -rf .git');
    for (const part of parts.toReversed()) {
      if (handOvers.has(part)) continue;
      const theirs = await readState(part.worktree);
      await prepareCopy(copyOf(part), part.worktree, join(root, part.path), part.original, theirs);
      handOvers.set(part, await beginFrom(part, theirs));
    }
    // From here on, the copy can contain work that the engineer doesn't have.
    await keepOpenParts(folders.copy, open);
    return new Map(parts.map((part) => [part, handOvers.get(part)!]));
  }

  async function end(): Promise<void> {
    await sandbox.close();
    await rm(spare, { recursive: true, force: true });
  }

  async function close(): Promise<void> {
    for (const [part, handOver] of handOvers) {
      try {
        if (await handOver.finish()) open.delete(part.path);
      } catch (error) {
        // The next run tries again.
        console.error('[coding-agent] work stays in its copy:', errorText(error));
      }
    }
    await bringNew().catch((error) =>
      console.warn('[coding-agent] a new submodule stays in the copy:', errorText(error)),
    );
    await passOn();
    await keepOpenParts(folders.copy, open);
    await end();
  }
  let closed: Promise<void> | undefined;

  /** Brings out submodules that the run has added, or that the engineer lacked. */
  async function bringNew(): Promise<void> {
    const isInCopy = ({ repository }: Submodule, commit: string) =>
      copyCheckout(sandbox, { path: '', repository })
        .run('git cat-file -e "$1"', { args: [commit] })
        .then(
          () => true,
          () => false,
        );
    for (const submodule of await addFromCopy(root, isInCopy)) {
      const part = await readPart(root, submodule, join(spare, 'new'));
      const nothing = await readState(part.worktree);
      await copyEmptyState(part.worktree, copyOf(part), nothing);
      await handOverFrom(part, nothing, part.original.branch).finish();
    }
  }

  async function passOn(): Promise<void> {
    if (parts.length === 1) return;
    await passOnCommits(root).catch((error) =>
      console.warn('[coding-agent] a submodule keeps its commits:', errorText(error)),
    );
  }

  const handOvers = await begin().catch(async (error) => {
    await end();
    throw error;
  });
  /** The outer ones name the commits of the inner ones, so these have to come first. */
  async function forEach(move: (handOver: HandOver) => Promise<unknown>): Promise<void> {
    for (const handOver of handOvers.values()) await move(handOver);
  }

  return {
    root: folders.copy,
    sandbox,
    git: (args, more) => copyCheckout(sandbox).run('git "$@"', { ...more, args }),
    async takeIn() {
      await forEach((each) => each.takeIn());
      const isNew = hasTakenIn;
      hasTakenIn = false;
      return isNew;
    },
    async handOut() {
      await forEach((each) => each.handOut());
      await passOn();
    },
    handOutCommits: () => forEach((each) => each.handOutCommits()),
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
