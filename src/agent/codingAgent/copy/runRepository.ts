/**
 * While a run works in a worktree of the engineer's repository, the worktree belongs to a separate
 * repository, which borrows the engineer's commits. Commands may do anything to that one, but can't
 * write to the engineer's. Whenever the run waits for the engineer or ends, the worktree goes back to
 * the engineer's repository, with the run's commits and with what was under way. If the program is
 * killed at any moment, `closeRunRepository` does the same again, from the beginning.
 */
import { existsSync } from 'node:fs';
import {
  appendFile,
  copyFile,
  mkdir,
  readdir,
  readFile,
  readlink,
  rename,
  rm,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

import { errorText } from '../../../shared/errors.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { replaceFile } from '../../../shared/settingsFile.ts';
import { quotedSetting, settingText } from '../git/gitSetting.ts';
import { filtersInSandbox } from '../git/safeGit.ts';
import { PUSH_BREAKERS } from '../tools/commandRules.ts';
import { borrowFrom, copyState, createBorrower, listOf } from './borrower.ts';
import {
  fetchCommits,
  fetchLateRefs,
  fetchOlderStashes,
  gitOf,
  parseRefs,
  readEngineersRefs,
  readOwnRefs,
  readRunRefs,
  refsFile,
} from './fetchCommits.ts';
import {
  commonFolder,
  engineersGitDir,
  findCheckout,
  readGitDir,
  isRunRepository,
  RUN_REPOSITORY,
  worktreeGitDir,
} from './gitFolders.ts';
import { takeBackOversized } from './oversizedCommits.ts';
import { hasNotes, notePlantableFiles, removePlantedFiles } from './plantedFiles.ts';
import { settleSubmodules } from './settleSubmodules.ts';
import { findSubmodules, repairSubmodules, type Submodule } from './submodules.ts';
import { moveUnfinishedWork, readFiles, undoRebase } from './unfinishedWork.ts';

/** The worktree's `.git` file, for as long as the run has the worktree. */
const pointerFile = (folder: string) => join(folder, '..', 'pointer');

export interface GitFolders {
  /** What the run may change. Undefined if there is no repository. */
  readonly gitCommonDir: string | undefined;
  /** The engineer's repository, from which it borrows. Undefined if the run has no separate one. */
  readonly borrowed?: string;
  readonly submodules?: readonly Submodule[];
}

/** Gives the worktree a separate repository. Rejects if the engineer's can't be written. */
export async function createRunRepository(root: string): Promise<GitFolders> {
  // There may be one left from a program that was killed.
  await closeRunRepository(root).catch((error: unknown) =>
    console.error(
      '[coding-agent] commits of an earlier run could not be fetched:',
      errorText(error),
    ),
  );
  return await takeWorktree(root);
}

/**
 * Takes the worktree from the engineer's repository again, as it is now. What the run had in its own
 * repository is still there.
 */
export async function continueRunRepository(root: string): Promise<void> {
  const { gitCommonDir } = await takeWorktree(root);
  if (!gitCommonDir) throw new Error(`${root} doesn't belong to a git repository any more.`);
}

async function takeWorktree(root: string): Promise<GitFolders> {
  const checkout = await findCheckout(root);
  if (!checkout) return { gitCommonDir: undefined };
  const { gitDir, common } = checkout;
  if (isRunRepository(gitDir)) {
    const engineers = worktreeGitDir(gitDir);
    const submodules = await findSubmodules(engineers);
    return { gitCommonDir: gitDir, borrowed: await commonFolder(engineers), submodules };
  }
  await notePlantableFiles(root, gitDir);
  if (gitDir === common) return { gitCommonDir: common };

  // What the engineer does at this moment would be done to a repository that nobody looks at any more.
  // Their `git gc` fails while HEAD is locked, so that stays free.
  try {
    await lock(gitDir, ['index.lock']);
    const gitCommonDir = await moveToRun(root, gitDir, common);
    return { gitCommonDir, borrowed: common, submodules: await findSubmodules(gitDir) };
  } finally {
    await removeOwnLock(gitDir);
  }
}

/** Returns the run's repository, to which the worktree then belongs. */
async function moveToRun(root: string, gitDir: string, common: string): Promise<string> {
  const folder = join(gitDir, RUN_REPOSITORY);
  const [theirs, filters] = await Promise.all([
    readEngineersRefs(root, gitDir),
    filtersInSandbox(root),
  ]);
  const { refs, branch } = existsSync(folder)
    ? await refsToContinue(root, folder)
    : { refs: theirs, branch: undefined };
  const kept = await readFiles(folder, ['shallow']).catch(() => new Map<string, string>());
  const shallow = kept.get('shallow');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const old = (await readdir(folder)).filter((name) => !OF_THE_RUN.test(name));
  await Promise.all(
    old.map((name) => rm(join(folder, name), { recursive: true, force: true, maxRetries: 3 })),
  );
  const settings = [
    '[include]',
    `path = ${quotedSetting(join(common, 'config'))}`,
    `path = ${quotedSetting(join(gitDir, 'config.worktree'))}`,
    ...filters.map(settingText),
    '[push]',
    ...Object.entries(PUSH_BREAKERS).map(([key, value]) => `${key} = ${quotedSetting(value)}`),
    // Git would look for the submodules' repositories here, and they stay where the engineer has them.
    '[submodule]',
    'recurse = false',
  ];
  await createBorrower(folder, common, refs, settings);
  await copyState(
    gitDir,
    folder,
    (await readdir(gitDir)).filter((name) => !NOT_STATE.test(name)),
  );
  if (shallow) await appendFile(join(folder, 'shallow'), shallow);
  if (branch) await writeFile(join(folder, 'HEAD'), `ref: ${branch}\n`);
  await Promise.all([
    // Points to the folder itself. Without this file, a command could create it and lead git to its own
    // settings.
    writeFile(join(folder, 'commondir'), '.\n'),
    writeFile(refsFile(folder), listOf(theirs)),
  ]);
  const pointer = await readFile(join(root, '.git'));
  await pointTo(root, `gitdir: ${folder}\n`);
  await writeFile(pointerFile(folder), pointer);
  return folder;
}

/**
 * Replaces the worktree's `.git` file. It is written next to the worktree, where the engineer's `git add`
 * can't find it before it is complete.
 */
async function pointTo(root: string, pointer: string | Uint8Array): Promise<void> {
  await replaceFile(`${root}.git`, pointer, 0o644);
  await rename(`${root}.git`, join(root, '.git'));
}

/** Files that aren't part of a checkout's state, or that are created again. */
const NOT_STATE =
  /^(commondir|config\.worktree|gitdir|hooks|kelvo|locked|modules|objects|refs)$|\.lock$/;

/** What stays in the run's repository while the engineer has the worktree. */
const OF_THE_RUN = /^(BISECT_.*|lfs|logs|objects)$/;

/**
 * Returns the engineer's branches as they are now, and what the run has in addition, under the names
 * that the run knows. If both have changed something, the engineer's is the later one.
 */
async function refsToContinue(root: string, folder: string) {
  const [{ theirs, changed, names }, before, head] = await Promise.all([
    readRunRefs(root, folder),
    readFile(refsFile(folder), 'utf8').then(parseRefs),
    readFile(join(worktreeGitDir(folder), 'HEAD'), 'utf8'),
  ]);
  const refs = new Map(theirs);
  for (const [ref, commit] of changed) {
    const name = names.get(ref);
    if (name === undefined || ref === 'refs/stash') {
      if (theirs.get(ref) === before.get(ref)) refs.set(ref, commit);
      continue;
    }
    const latest = theirs.get(name);
    refs.delete(name);
    if (latest !== undefined) refs.set(ref, latest);
  }
  const branch = [...names].find(([, name]) => head === `ref: ${name}\n`)?.[0];
  return { refs, branch };
}

/**
 * Gives the worktree back whenever the run waits for the engineer. Returns what they and the agent have
 * to know about it, if there is anything. If it fails, the worktree stays with the run.
 */
export async function pauseRunRepository(root: string): Promise<string | undefined> {
  const folder = await runRepositoryOf(root);
  if (!folder) return await pauseProject(root);
  return await giveBack(root, folder).catch(async (error) => {
    // The run goes on in this worktree.
    await notePlantableFiles(root, worktreeGitDir(folder));
    throw error;
  });
}

/** In a new project, a run works in the engineer's repository itself. */
async function pauseProject(root: string): Promise<string | undefined> {
  const gitDir = join(root, '.git');
  // Without notes, no run has worked there since, and a rebase is the engineer's.
  if (!hasNotes(gitDir)) return undefined;
  const notes = [await undoRebase(root, gitDir), await takeBackOversized(root, gitDir)];
  await cleanUp(root, gitDir);
  return notes.filter(Boolean).join('\n') || undefined;
}

const cleanUp = (root: string, gitDir: string) =>
  removePlantedFiles(root, gitDir).catch((error: unknown) =>
    console.error('[coding-agent] planted files may remain:', errorText(error)),
  );

/**
 * Gives the worktree back for good, also if a program that was killed has left it with its run. Must not
 * be called while a run works there. Returns what the engineer has to know about it, if there is
 * anything. If the commits can't be handed over, rejects and leaves everything where it is.
 */
export async function closeRunRepository(root: string): Promise<string | undefined> {
  const folder = (await runRepositoryOf(root)) ?? (await lostRunRepository(root));
  const current = folder ?? (await readGitDir(root));
  if (current !== undefined) await repairSubmodules(engineersGitDir(current));
  const note = await (folder ? giveBack(root, folder) : pauseProject(root));
  const gitDir = await readGitDir(root);
  if (gitDir === undefined) return note;
  await removeOwnLock(gitDir);
  await cleanUp(root, gitDir);
  const left = dirname(join(gitDir, RUN_REPOSITORY));
  await rm(left, { recursive: true, force: true, maxRetries: 3 });
  return note;
}

/**
 * After a program was killed, `git worktree repair` takes the worktree from the run without its
 * commits. Returns the run's repository if that has happened.
 */
async function lostRunRepository(root: string): Promise<string | undefined> {
  const gitDir = await readGitDir(root);
  const folder = gitDir && join(gitDir, RUN_REPOSITORY);
  if (!folder || !existsSync(pointerFile(folder))) return undefined;
  await copyFile(join(root, '.git'), pointerFile(folder));
  return folder;
}

async function giveBack(root: string, folder: string): Promise<string | undefined> {
  const gitDir = worktreeGitDir(folder);
  // A command may have removed permissions, and git would wait forever at a pipe.
  const limit = { timeoutMs: CLEAN_MS };
  await runProgram('chmod', ['-R', 'u+rwX', folder], limit);
  await runProgram('find', [folder, '!', '-type', 'f', '!', '-type', 'd', '-delete'], limit);
  try {
    // The engineer may have moved their repository.
    await mkdir(join(folder, 'objects', 'info'), { recursive: true });
    await borrowFrom(await commonFolder(gitDir), folder);
    const notes: (string | undefined)[] = await settleSubmodules(root, gitDir);
    notes.push(await undoRebase(root, folder), await takeBackOversized(root, folder));
    await lock(folder);
    // A program that was killed may have left locks here too.
    await unlock(gitDir);
    const { head, name, seen } = await fetchCommits(root, folder);
    if (seen.has('refs/stash')) await fetchOlderStashes(root, folder);
    if (head) {
      const engineersGit = gitOf(root, gitDir);
      const before = await readFile(join(gitDir, 'HEAD'), 'utf8');
      if (name === undefined) await engineersGit('update-ref', '--no-deref', 'HEAD', head);
      else if (before !== `ref: ${name}\n`) await engineersGit('symbolic-ref', 'HEAD', name);
      notes.push(await moveUnfinishedWork(root, folder));
    }
    await cleanUp(root, gitDir);
    const pointer = await readFile(pointerFile(folder)).catch(() => `gitdir: ${gitDir}\n`);
    await rm(pointerFile(folder), { force: true });
    await pointTo(root, pointer);
    await fetchLateRefs(root, folder, seen).catch((error: unknown) =>
      console.warn('[coding-agent] new branches or tags could not be fetched:', errorText(error)),
    );
    return notes.filter(Boolean).join('\n') || undefined;
  } catch (error) {
    // A command can break its repository on purpose, and the engineer may open the worktree all the same.
    await cleanUp(root, gitDir);
    await unlock(folder);
    throw error;
  }
}

const CLEAN_MS = 60_000;
const LOCKS = ['HEAD.lock', 'index.lock'];
const LOCK_TRIES = 20;
const LOCK_RETRY_MS = 50;

/** This program's locks are links, which are there completely or not at all, even on a full disk. */
const LOCKED = 'the worktree is moving to another repository';

/**
 * Keeps the engineer's git from committing to a repository that they are about to leave, also if they
 * began before. Commands that were killed may have left locks, and an open editor can hold one for
 * hours.
 */
async function lock(gitDir: string, locks: readonly string[] = LOCKS): Promise<void> {
  const paths = locks.map((name) => join(gitDir, name));
  for (let tries = 0; tries < LOCK_TRIES && paths.some((path) => existsSync(path)); tries += 1) {
    await sleep(LOCK_RETRY_MS);
  }
  for (const path of paths) {
    await symlink(LOCKED, path).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error;
    });
  }
}

/** A program that was killed while it took the worktree has left one. */
async function removeOwnLock(gitDir: string): Promise<void> {
  const path = join(gitDir, 'index.lock');
  if ((await readlink(path).catch(() => '')) === LOCKED) await rm(path, { force: true });
}

async function unlock(gitDir: string): Promise<void> {
  const paths = LOCKS.map((name) => join(gitDir, name));
  await Promise.all(paths.map((path) => rm(path, { recursive: true, force: true })));
}

/**
 * Returns a function to call after each command. It lets the engineer see the run's commits while the
 * run is still working, or waiting for an answer. Commits that can't be fetched now are fetched at the
 * end. Returns what the engineer and the agent have to know about commits that were taken back.
 */
export function createCommitSharer(root: string): () => Promise<string | undefined> {
  let last: string | undefined;
  return async () => {
    const folder = await readGitDir(root);
    if (folder === undefined) return undefined;
    const where = gitOf(root, folder)('rev-parse', 'HEAD', '--symbolic-full-name', 'HEAD');
    const now = await where.catch(() => undefined);
    if (now === last) return undefined;
    last = now;
    const own = await readOwnRefs(root, folder);
    const note = await takeBackOversized(root, folder, own);
    if (isRunRepository(folder)) {
      const latest = note === undefined ? own : undefined;
      await fetchCommits(root, folder, latest).catch(() => undefined);
    }
    return note;
  };
}

async function runRepositoryOf(root: string): Promise<string | undefined> {
  const pointer = await readFile(join(root, '.git'), 'utf8').catch(() => '');
  const folder = /^gitdir: (.+)\n$/s.exec(pointer)?.[1];
  return folder && isRunRepository(folder) ? folder : undefined;
}
