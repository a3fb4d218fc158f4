/** What a session needs to know about its worktree. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { createTextHead } from '../../../shared/textHead.ts';
import { filtersIn, isForLfs } from '../git/filters.ts';
import { isOn } from '../git/foundSettings.ts';
import { headCommit } from '../git/refs.ts';
import { type ExecFn, runSafeGit, scriptSettings } from '../git/safeGit.ts';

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

/**
 * Returns how the worktree differs from the commit, for the next run to read. Leaves out what a filter
 * hides from that, such as encrypted files: the worktree contains their plain text. Rejects if git fails.
 */
export async function worktreeDiff(worktree: string, baseSha: string): Promise<string> {
  const diff = createTextHead(MAX_DIFF_CHARS);
  const hidden = (await filteredFiles(worktree, baseSha)).map(
    (file) => `:(exclude,literal)${file}`,
  );
  const args = ['diff', '--no-color', baseSha, '--', '.', ...hidden];
  const limits = { timeoutMs: DIFF_MS, maxOutputBytes: Infinity };
  await runSafeGit(worktree, args, { ...limits, onStdout: diff.source() });
  return diff.toString();
}

/**
 * Returns the changed files of which git would show the plain text: it runs no filter that the repository
 * defines, and none that a file had at the commit but has lost since. A run can have lifted the rule. One
 * that is required may encrypt, and git goes on without it if it fails.
 */
async function filteredFiles(worktree: string, baseSha: string): Promise<string[]> {
  const { settings } = await scriptSettings(worktree);
  const filters = new Map(
    filtersIn(settings)
      .filter((filter) => !isForLfs(filter))
      .map(({ name, isOfRepository }) => [
        name,
        isOfRepository || isOn(settings, `filter.${name}.required`),
      ]),
  );
  if (filters.size === 0) return [];
  const limits = { timeoutMs: DIFF_MS };
  const input = await runSafeGit(worktree, ['diff', '--name-only', '-z', baseSha], limits);
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-diff-'));
  try {
    const env = { GIT_INDEX_FILE: join(folder, 'index') };
    await runSafeGit(worktree, ['read-tree', baseSha], { ...limits, env });
    const check = ['check-attr', '-z', '--stdin', 'filter'];
    const [now, before] = await Promise.all([
      runSafeGit(worktree, check, { ...limits, input }),
      runSafeGit(worktree, [...check, '--cached'], { ...limits, input, env }),
    ]);
    const filtersBefore = valuesOf(before);
    return valuesOf(now).flatMap(([file, filter], at) => {
      const [, filterBefore = ''] = filtersBefore[at] ?? [];
      const isLost = filters.has(filterBefore) && filterBefore !== filter;
      return isLost || filters.get(filter) ? [file] : [];
    });
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Reads what `git check-attr -z` prints: each file, the attribute's name and its value. */
function valuesOf(output: string): [file: string, value: string][] {
  const fields = output.split('\0');
  const values: [string, string][] = [];
  for (let at = 0; at + 2 < fields.length; at += 3) values.push([fields[at]!, fields[at + 2]!]);
  return values;
}
