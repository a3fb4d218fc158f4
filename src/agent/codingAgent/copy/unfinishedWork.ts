/** What lies between two commits: staged changes, and a merge or rebase that waits for its next step. */
import { existsSync } from 'node:fs';
import { copyFile, mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';

import { errorText } from '../../../shared/errors.ts';
import { AS_KELVO } from '../git/authorship.ts';
import { filterVariables } from '../git/safeGit.ts';
import { addAll } from './addAll.ts';
import { fetchFromRun, gitOf } from './fetchCommits.ts';
import { worktreeGitDir } from './gitFolders.ts';
import { isOversized } from './oversizedCommits.ts';

/** The commits that a merge, cherry-pick or revert still needs, one on each line. */
const WITH_COMMITS = [
  'MERGE_HEAD',
  'MERGE_AUTOSTASH',
  'CHERRY_PICK_HEAD',
  'REVERT_HEAD',
  'sequencer/todo',
];
const COMMIT = /^(?:(?:pick|revert) )?([0-9a-f]{7,64})\b/gm;

/** Git runs nothing that it finds in these files. Those of a rebase can contain commands. */
const MERGE_STATE = [
  ...WITH_COMMITS,
  'MERGE_MODE',
  'MERGE_MSG',
  'SQUASH_MSG',
  'sequencer/head',
  'sequencer/abort-safety',
];

const UNFINISHED_REF = 'refs/kelvo/unfinished';

/**
 * Moves what is unfinished from the run's repository to the engineer's, which must have the same commit
 * checked out. The index itself stays behind, because it can say that a changed file is unchanged.
 * Returns what the engineer and the agent have to know if that isn't possible.
 */
export async function moveUnfinishedWork(
  root: string,
  folder: string,
): Promise<string | undefined> {
  const gitDir = worktreeGitDir(folder);
  // Once for all commands, because no command of the run can change the engineer's filters.
  const env = await filterVariables(root, ['--git-dir', gitDir]);
  const engineersGit = gitOf(root, gitDir, { env });
  await engineersGit('reset', '-q');
  const rebases = REBASES.filter((state) => !existsSync(join(folder, state)));
  const states = [...MERGE_STATE, 'sequencer', ...rebases];
  const old = states.map((state) => join(gitDir, state));
  await Promise.all(old.map((path) => rm(path, { recursive: true, force: true })));
  try {
    await checkIndex(gitDir, folder);
    const entries = await stagedEntries(root, folder);
    const files = await readFiles(folder, MERGE_STATE);
    if (entries.length === 0 && files.size === 0) return undefined;
    await commitUnfinishedWork(root, folder, entries, files);
    await fetchFromRun(root, folder, [UNFINISHED_REF]);
    const add = gitOf(root, gitDir, { env, input: entries.join('') });
    await add('update-index', '-z', '--index-info');
    // Otherwise git refuses to take the merge back, because it doesn't know these files yet. Conflicts
    // count as a failure.
    await engineersGit('update-index', '-q', '--refresh').catch(() => undefined);
    for (const [name, content] of files) {
      await mkdir(dirname(join(gitDir, name)), { recursive: true });
      await writeFile(join(gitDir, name), content);
    }
    return undefined;
  } catch (error) {
    console.warn('[coding-agent] staged changes are no longer staged:', errorText(error));
    return 'What was staged is still in the worktree, but no longer staged, and no merge is in progress any more.';
  }
}

/** As much as 150,000 more files need. */
const MAX_ADDED_BYTES = 20 * 1024 * 1024;

/** Rejects if a command has put far more into the index than the engineer has checked out. */
async function checkIndex(gitDir: string, folder: string): Promise<void> {
  const [engineers, runs] = await Promise.all(
    [gitDir, folder].map((each) => stat(join(each, 'index')).catch(() => ({ size: 0 }))),
  );
  if (runs && engineers && runs.size > engineers.size + MAX_ADDED_BYTES) {
    throw new Error('the index is far too large');
  }
}

/** A squashed merge quotes the whole history of a branch. */
const MAX_FILE_BYTES = 16 * 1024 * 1024;

/** Leaves out files that are missing or empty. Rejects if one is far too large. */
export async function readFiles(
  folder: string,
  names: readonly string[],
): Promise<Map<string, string>> {
  const contents = names.map(async (name): Promise<[string, string]> => {
    const path = join(folder, name);
    const { size } = await stat(path).catch(() => ({ size: 0 }));
    if (size > MAX_FILE_BYTES) throw new Error(`${name} is far too large`);
    return [name, size > 0 ? await readFile(path, 'utf8').catch(() => '') : ''];
  });
  return new Map((await Promise.all(contents)).filter(([, content]) => content !== ''));
}

/** Returns how the index differs from the commit, as `git update-index` reads it. */
async function stagedEntries(root: string, folder: string): Promise<string[]> {
  const runsGit = gitOf(root, folder);
  const changes = await runsGit(
    'diff-index',
    '--cached',
    '--raw',
    '-z',
    '--no-renames',
    '--ita-invisible-in-index',
    'HEAD',
    '--',
  );
  // The letter U marks a file with conflicts.
  const unmerged = changes.includes(' U\0') ? await runsGit('ls-files', '-u', '-z') : '';
  // For each file, a colon, the old and new mode, the old and new content, and a letter; then its path.
  const staged = changes.matchAll(/:\d+ (\d+) \S+ (\S+) \w+\0([^\0]+)\0/g);
  return [
    ...Array.from(staged, ([, mode, content, path]) => `${mode} ${content} 0\t${path}\0`),
    // These replace what has just been removed.
    ...unmerged.split(/(?<=\0)/).filter(Boolean),
  ];
}

/** Makes a commit that contains everything that the engineer's repository lacks. */
async function commitUnfinishedWork(
  root: string,
  folder: string,
  entries: readonly string[],
  files: ReadonlyMap<string, string>,
): Promise<void> {
  const index = await newIndex(folder);
  // Under numbers, because a path can have several contents.
  const contents = entries
    .filter((entry) => !entry.startsWith('000000'))
    .map((entry, number) => entry.replace(/ \d\t[^]*/, ` 0\t${number}\0`));
  const env = { GIT_INDEX_FILE: index, ...(await filterVariables(root, ['--git-dir', folder])) };
  const git = gitOf(root, folder, { env, input: contents.join('') });
  await git('update-index', '-z', '--index-info');
  const tree = (await git('write-tree')).trim();
  const needed = WITH_COMMITS.flatMap((name) => [...(files.get(name) ?? '').matchAll(COMMIT)]);
  const parents = needed.flatMap(([, commit = '']) => ['-p', commit]);
  const commit = await git(...AS_KELVO, 'commit-tree', tree, ...parents, '-m', 'Unfinished');
  await git('update-ref', UNFINISHED_REF, commit.trim());
}

/** Returns where to write an index for a moment, so that the real one stays as it is. */
async function newIndex(folder: string): Promise<string> {
  const path = join(folder, 'kelvo-index');
  await rm(path, { recursive: true, force: true });
  return path;
}

const REBASES = ['rebase-merge', 'rebase-apply'];

/**
 * Undoes a rebase if one is in progress, since its list of steps can contain commands. What it has
 * done so far is kept on a separate branch. Returns what the engineer and the agent have to know. A
 * rebase that the engineer began, and that has made no step since, stays as it is.
 */
export async function undoRebase(root: string, folder: string): Promise<string | undefined> {
  const git = gitOf(root, folder);
  for (const state of REBASES) {
    if (await isEngineersOwn(folder, state).catch(() => false)) continue;
    try {
      const files = await readFiles(join(folder, state), ['head-name', 'orig-head', 'autostash']);
      const [, start] = HASH.exec(files.get('orig-head') ?? '') ?? [];
      // If a branch is checked out, somebody has left the rebase and gone on.
      const isOnBranch = (await git('symbolic-ref', '-q', 'HEAD').catch(() => '')) !== '';
      if (start === undefined || isOnBranch) continue;
      const [, stash] = HASH.exec(files.get('autostash') ?? '') ?? [];
      for (const commit of [start, ...(stash === undefined ? [] : [stash])]) {
        if (await isOversized(folder, commit)) throw new Error(`${commit} has far too many files`);
      }
      const kept = await keepEverything(root, folder);
      const [branch] = /^refs\/heads\/\S+/.exec(files.get('head-name') ?? '') ?? [];
      if (branch !== undefined) await git('symbolic-ref', 'HEAD', branch);
      await git('reset', '-q', '--hard', start, '--');
      if (stash !== undefined) await git('restore', '--source', stash, '--worktree', '--', '.');
      return `A rebase was in progress. It has been undone, because its steps could run commands outside the sandbox. What it had done so far is on the branch ${kept}.`;
    } catch (error) {
      console.warn('[coding-agent] a rebase could not be undone:', errorText(error));
    } finally {
      await rm(join(folder, state), { recursive: true, force: true });
    }
  }
  return undefined;
}

const HASH = /^([0-9a-f]{40,64})\n*$/;

async function isEngineersOwn(folder: string, state: string): Promise<boolean> {
  const steps = ['git-rebase-todo', 'done', 'next', 'orig-head'];
  const [now, theirs] = await Promise.all(
    [folder, worktreeGitDir(folder)].map((gitDir) => readFiles(join(gitDir, state), steps)),
  );
  return isDeepStrictEqual(now, theirs);
}

/** Commits the worktree as it is to a new branch, and returns the branch's name. */
async function keepEverything(root: string, folder: string): Promise<string> {
  const index = await newIndex(folder);
  await copyFile(join(folder, 'index'), index);
  const env = { GIT_INDEX_FILE: index };
  await addAll(root, { env, adding: {} });
  const git = gitOf(root, folder, { env });
  const tree = (await git('write-tree')).trim();
  const message = ['-p', 'HEAD', '-m', 'Unfinished rebase'];
  const commit = (await git(...AS_KELVO, 'commit-tree', tree, ...message)).trim();
  const branch = `kelvo/${basename(root)}.rebase-${commit.slice(0, 10)}`;
  await git('update-ref', `refs/heads/${branch}`, commit);
  return branch;
}
