/** What a session needs to know about its worktree. */
import { createTextHead } from '../../../shared/textHead.ts';
import { headCommit } from '../git/refs.ts';
import { type ExecFn, runSafeGit } from '../git/safeGit.ts';

/** Returns what has been committed since the session began. Rejects if git fails. */
export async function reviewSummary(
  exec: ExecFn,
  worktree: string,
  baseSha: string,
): Promise<{ commits: number; filesChanged: number }> {
  if ((await headCommit(worktree)) === baseSha) return { commits: 0, filesChanged: 0 };
  const [commits, files] = await Promise.all([
    exec('git', ['-C', worktree, 'rev-list', '--count', `${baseSha}..HEAD`, '--']),
    exec('git', ['-C', worktree, 'diff', '--name-only', baseSha, 'HEAD', '--']),
  ]);
  return {
    commits: Number.parseInt(commits.stdout, 10) || 0,
    filesChanged: files.stdout.split('\n').filter((line) => line.trim() !== '').length,
  };
}

const MAX_DIFF_CHARS = 8 * 1024 * 1024;
const DIFF_MS = 2 * 60_000;

/** Returns how the worktree differs from the commit, for the next run to read. Rejects if git fails. */
export async function worktreeDiff(worktree: string, baseSha: string): Promise<string> {
  const diff = createTextHead(MAX_DIFF_CHARS);
  const args = ['diff', '--no-color', baseSha, '--'];
  const limits = { timeoutMs: DIFF_MS, maxOutputBytes: Infinity };
  await runSafeGit(worktree, args, { ...limits, onStdout: diff.source() });
  return diff.toString();
}
