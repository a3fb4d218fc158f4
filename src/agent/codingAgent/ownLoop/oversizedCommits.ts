/**
 * The folders of a commit can contain each other, so a few kilobytes can stand for any number of files. Git
 * would need minutes and gigabytes to check them out, or to compare them with anything.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';

import { runProgram } from '../../../shared/runProgram.ts';
import { AS_KELVO } from '../authorship.ts';
import { runSafeGit } from '../safeGit.ts';
import { gitOf, MAX_BRANCHES, readEngineersRefs, readRefs } from './fetchCommits.ts';
import { commonFolder, isRunRepository, worktreeGitDir } from './gitFolders.ts';

/** What git prints for 150,000 to 300,000 files, which is more than anybody adds at a time. */
const MAX_ADDED_BYTES = 20 * 1024 * 1024;

const LIST_MS = 60_000;

/**
 * Returns whether the commit has far more files than the engineer has checked out in the repository from
 * which the run's was made. In a new project, all files count as added. Rejects if git can't read the
 * commit.
 */
export async function isOversized(gitDir: string, commit: string): Promise<boolean> {
  if (!(await exceeds(gitDir, commit, MAX_ADDED_BYTES))) return false;
  if (!isRunRepository(gitDir)) return true;
  const engineers = await commonFolder(worktreeGitDir(gitDir));
  let bytes = MAX_ADDED_BYTES;
  await listFiles(engineers, 'HEAD', Infinity, (more) => (bytes += more)).catch(() => undefined);
  return await exceeds(gitDir, commit, bytes);
}

async function exceeds(gitDir: string, commit: string, maxBytes: number): Promise<boolean> {
  let bytes = 0;
  try {
    await listFiles(gitDir, commit, maxBytes, (more) => (bytes += more));
    return false;
  } catch (error) {
    if (bytes < maxBytes) throw error;
    return true;
  }
}

/** Lists folders too, because there may be nothing else. */
async function listFiles(
  gitDir: string,
  commit: string,
  maxOutputBytes: number,
  onBytes: (length: number) => void,
): Promise<void> {
  const list = ['--git-dir', gitDir, 'ls-tree', '-r', '-t', '-z', '--full-tree', commit];
  const onStdout = ({ length }: Buffer) => onBytes(length);
  await runSafeGit(gitDir, list, { timeoutMs: LIST_MS, maxOutputBytes, onStdout, graceMs: 0 });
}

/** How far back the last commit is looked for that isn't oversized. */
const MAX_TAKEN_BACK = 100;

/**
 * Ends each branch on which a run has worked before its oversized commits. The worktree's files stay as
 * they are. Returns what the engineer and the agent have to know about it, if there is anything.
 */
export async function takeBackOversized(root: string, gitDir: string): Promise<string | undefined> {
  const git = gitOf(root, gitDir);
  const [refs, theirs, checkedOut] = await Promise.all([
    readRefs(root, gitDir).catch(() => new Map<string, string>()),
    isRunRepository(gitDir) ? readEngineersRefs(root, worktreeGitDir(gitDir)) : undefined,
    git('rev-parse', '-q', '--verify', 'HEAD^{commit}').catch(() => ''),
  ]);
  const known = new Set(theirs?.values());
  const isTooLarge = async (commit: string): Promise<boolean> =>
    // If git can't read it, it can't be fetched either.
    !known.has(commit) && (await isOversized(gitDir, commit).catch(() => false));

  const head = checkedOut.trim();
  const branches = [...refs].filter(
    ([ref, commit]) => /^refs\/(heads\/|stash$)/.test(ref) && !known.has(commit) && commit !== head,
  );
  const notes: string[] = [];
  for (const [ref, commit] of [['HEAD', head] as const, ...branches.slice(0, MAX_BRANCHES)]) {
    if (!commit || !(await isTooLarge(commit))) continue;
    const history = ['rev-list', '--first-parent', '-n', String(MAX_TAKEN_BACK), commit, '--'];
    const earlier = (await git(...history)).trim().split('\n').slice(1);
    let last: string | undefined;
    for (const each of earlier) {
      if (last === undefined && !(await isTooLarge(each))) last = each;
    }
    // Commands that were killed may have left some.
    await runProgram('find', [gitDir, '-name', '*.lock', '-delete'], { timeoutMs: LIST_MS });
    await git('update-ref', ref, last ?? (await createEmptyCommit(root, gitDir)));
    notes.push(`Commit ${commit.slice(0, 10)} adds far too many files, so it has been taken back.`);
    if (ref !== 'HEAD') continue;
    // It may contain all of them.
    await rm(join(gitDir, 'index'), { force: true });
    await git('reset', '-q');
  }
  return notes.join('\n') || undefined;
}

async function createEmptyCommit(root: string, gitDir: string): Promise<string> {
  const git = gitOf(root, gitDir, { input: '' });
  const tree = await git('hash-object', '-t', 'tree', '-w', '--stdin');
  return (await git(...AS_KELVO, 'commit-tree', tree.trim(), '-m', 'Empty')).trim();
}
