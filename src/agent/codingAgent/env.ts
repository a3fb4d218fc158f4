/** What a session needs to know of the engineer's terminal and of its worktree. */
import { createTextHead } from './ownLoop/textHead.ts';
import { type ExecFn, runSafeGit } from './safeGit.ts';

const START = '__KELVO_PATH__';
const END = '__END__';

/** The search path of the engineer's terminal, which a program from the Dock doesn't get. */
export async function loginShellPath(exec: ExecFn, shell: string): Promise<string | undefined> {
  try {
    const command = `printf '${START}%s${END}' "$PATH"`;
    const { stdout } = await exec(shell, ['-lic', command], { timeoutMs: 10_000 });
    // Start-up files print what they like around it.
    const [, afterStart = ''] = stdout.split(START, 2);
    const at = afterStart.indexOf(END);
    return afterStart.slice(0, Math.max(at, 0)) || undefined;
  } catch {
    return undefined;
  }
}

/** The folder's commit, or none. */
export const headSha = (exec: ExecFn, folder: string) => ask(exec, folder, 'rev-parse', 'HEAD');

export const currentBranch = (exec: ExecFn, folder: string) =>
  ask(exec, folder, 'rev-parse', '--abbrev-ref', 'HEAD');

async function ask(exec: ExecFn, folder: string, ...args: string[]): Promise<string | undefined> {
  try {
    return (await exec('git', ['-C', folder, ...args])).stdout.trim() || undefined;
  } catch {
    return undefined;
  }
}

/** What stands committed since the session began. Rejects when git does. */
export async function reviewSummary(
  exec: ExecFn,
  worktree: string,
  baseSha: string,
): Promise<{ commits: number; filesChanged: number }> {
  const [commits, files] = await Promise.all([
    exec('git', ['-C', worktree, 'rev-list', '--count', `${baseSha}..HEAD`]),
    exec('git', ['-C', worktree, 'diff', '--name-only', baseSha, 'HEAD']),
  ]);
  return {
    commits: Number.parseInt(commits.stdout, 10) || 0,
    filesChanged: files.stdout.split('\n').filter((line) => line.trim() !== '').length,
  };
}

const MAX_DIFF_CHARS = 8 * 1024 * 1024;

/** What the worktree holds beside the commit, for the next run to read. Rejects when git does. */
export async function worktreeDiff(worktree: string, baseSha: string): Promise<string> {
  const diff = createTextHead(MAX_DIFF_CHARS);
  const args = ['diff', '--no-color', baseSha];
  await runSafeGit(worktree, args, { onStdout: diff.source(), maxOutputBytes: Infinity });
  return diff.toString();
}
