/**
 * The folders of a commit can contain each other, so a few kilobytes can stand for any number of files. Git
 * would need minutes and gigabytes to check them out, or to compare them with anything.
 */
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { AS_KELVO } from '../git/authorship.ts';
import { runSafeGit } from '../git/safeGit.ts';
import {
  gitOf,
  MAX_BRANCHES,
  parseRefs,
  type OwnRefs,
  readEngineersRefs,
  readOwnRefs,
  refsFile,
} from './fetchCommits.ts';
import { isRunRepository, worktreeGitDir } from './gitFolders.ts';

/** What git prints for 150,000 to 300,000 files, which is more than anybody adds at a time. */
const MAX_ADDED_BYTES = 20 * 1024 * 1024;

/** Nobody writes a message or a folder for which git would need that much memory at once. */
const LIMITS = { timeoutMs: 60_000, graceMs: 0, env: { GIT_ALLOC_LIMIT: '64m' } };

/**
 * Returns whether the commit has far more files than the engineer had in the worktree when the run last took
 * it, or whether a message since then is far too long. In a new project, all files count as added. Rejects
 * if git can't read the commit.
 */
export async function isOversized(gitDir: string, commit: string): Promise<boolean> {
  try {
    if (!isRunRepository(gitDir)) return await exceeds(gitDir, commit, MAX_ADDED_BYTES);
    const before = await commitBefore(gitDir);
    await runSafeGit(gitDir, ['rev-list', '--count', commit, `^${before}`, '--'], LIMITS);
    if (!(await exceeds(gitDir, commit, MAX_ADDED_BYTES))) return false;
    const usual = await listFiles(gitDir, before, Infinity);
    return await exceeds(gitDir, commit, usual.bytes + MAX_ADDED_BYTES);
  } catch (error) {
    if (/attempting to allocate/.test(errorText(error))) return true;
    throw error;
  }
}

/** Returns what the engineer had checked out. */
async function commitBefore(runRepository: string): Promise<string> {
  const [head, refs] = await Promise.all([
    readFile(join(worktreeGitDir(runRepository), 'HEAD'), 'utf8'),
    readFile(refsFile(runRepository), 'utf8'),
  ]);
  const checkedOut = head.trim().replace(/^ref: /, '');
  return parseRefs(refs).get(checkedOut) ?? checkedOut;
}

async function exceeds(gitDir: string, commit: string, maxBytes: number): Promise<boolean> {
  const { bytes, failure } = await listFiles(gitDir, commit, maxBytes);
  if (failure !== undefined && bytes < maxBytes) throw failure;
  return failure !== undefined;
}

/** Lists folders too, because there may be nothing else. */
async function listFiles(gitDir: string, commit: string, maxOutputBytes: number) {
  let bytes = 0;
  const onStdout = ({ length }: Buffer) => void (bytes += length);
  const list = ['ls-tree', '-r', '-t', '-z', '--full-tree', commit];
  const failure = await runSafeGit(gitDir, list, { ...LIMITS, maxOutputBytes, onStdout }).then(
    () => undefined,
    (error: Error) => error,
  );
  return { bytes, failure };
}

/** How far back the last commit is looked for that isn't oversized. */
const MAX_TAKEN_BACK = 100;

/**
 * Ends each branch on which a run has worked before its oversized commits. The worktree's files stay as
 * they are. Returns what the engineer and the agent have to know about it, if there is anything. `own` is
 * what has just been read there.
 */
export async function takeBackOversized(
  root: string,
  gitDir: string,
  own?: OwnRefs,
): Promise<string | undefined> {
  const git = gitOf(root, gitDir);
  const { all, head } = own ?? (await readOwnRefs(root, gitDir));
  const ends = [...all].filter(([ref]) => /^refs\/(heads\/|stash$)/.test(ref));
  const known = await knownCommits(root, gitDir, [head, ...ends.map(([, commit]) => commit)]);
  const isTooLarge = async (commit: string): Promise<boolean> =>
    // If git can't read it, it can't be fetched either.
    !known.has(commit) && (await isOversized(gitDir, commit).catch(() => false));

  const branches = ends.filter(([, commit]) => !known.has(commit) && commit !== head);
  const notes: string[] = [];
  for (const [ref, commit] of [['HEAD', head] as const, ...branches.slice(0, MAX_BRANCHES)]) {
    if (!commit || !(await isTooLarge(commit))) continue;
    const history = ['rev-list', '--first-parent', '-n', String(MAX_TAKEN_BACK), commit, '--'];
    const commits = await runSafeGit(gitDir, history, LIMITS).catch(() => '');
    const earlier = commits.trim().split('\n').slice(1);
    let last: string | undefined;
    for (const each of earlier) {
      if (last === undefined && !(await isTooLarge(each))) last = each;
    }
    // Commands that were killed may have left some.
    await runProgram('find', [gitDir, '-name', '*.lock', '-delete'], {
      timeoutMs: LIMITS.timeoutMs,
    });
    const start = isRunRepository(gitDir) ? commitBefore(gitDir) : createEmptyCommit(root, gitDir);
    await git('update-ref', ref, last ?? (await start));
    notes.push(`Commit ${commit.slice(0, 10)} is far too large, so it has been taken back.`);
    if (ref !== 'HEAD') continue;
    // It may contain all of them.
    await rm(join(gitDir, 'index'), { force: true });
    await git('reset', '-q');
  }
  return notes.join('\n') || undefined;
}

/** Returns commits of the engineer's branches and tags, including any of these that they have. */
async function knownCommits(
  root: string,
  gitDir: string,
  commits: readonly string[],
): Promise<ReadonlySet<string>> {
  if (!isRunRepository(gitDir)) return new Set();
  const before = new Set(parseRefs(await readFile(refsFile(gitDir), 'utf8')).values());
  // Without new commits, there is no need to look again.
  if (commits.every((commit) => before.has(commit))) return before;
  return new Set((await readEngineersRefs(root, worktreeGitDir(gitDir))).values());
}

async function createEmptyCommit(root: string, gitDir: string): Promise<string> {
  const git = gitOf(root, gitDir, { input: '' });
  const tree = await git('hash-object', '-t', 'tree', '-w', '--stdin');
  return (await git(...AS_KELVO, 'commit-tree', tree.trim(), '-m', 'Empty')).trim();
}
