/** New checkouts, in which all files but large ones are as git stores them, so nobody there reads secrets. */
import { appendFile, lutimes } from 'node:fs/promises';
import { join } from 'node:path';

import {
  type Filter,
  filtersForStorage,
  filtersIn,
  isForLfs,
  isForStorage,
  refuse,
  unusableFilters,
  withoutFilters,
} from './filters.ts';
import { isOfRepository } from './foundSettings.ts';
import { gitFolder, sharedWith } from './gitFolders.ts';
import { settingText } from './gitSetting.ts';
import { runSafeGit, scriptSettings } from './safeGit.ts';
import { withoutPasswords } from './secretSettings.ts';

/** For repositories that are large or on a slow disk. */
const WRITE_MS = 15 * 60_000;

/** Rejects with a message for the engineer if a filter of the repository can't work in commands. */
export async function checkFilters(checkout: string): Promise<void> {
  const { settings } = await scriptSettings(checkout);
  refuse(unusableFilters(settings.filter(isOfRepository)));
  // The engineer may have these for other repositories.
  const others = unusableFilters(settings);
  if (others.length === 0) return;
  const filesOf = await findFiltered(checkout);
  refuse(others.filter(({ name }) => filesOf.has(name)));
}

/**
 * Runs the git command in `cwd` that fills a new checkout. Its files stay as git stores them, also if anybody's git
 * writes them again later. Only files in Git LFS are written as the engineer has them.
 */
export async function fillCheckout(
  cwd: string,
  args: readonly string[],
  checkout: string,
): Promise<void> {
  const found = await scriptSettings(cwd);
  const filters = filtersIn(withoutPasswords(found.settings));
  const env = withoutFilters(filters);
  await runSafeGit(cwd, args, { env, timeoutMs: WRITE_MS });
  if (filters.length === 0) return;
  const filesOf = await findFiltered(checkout);
  const filesWith = (isWanted: (filter: Filter) => boolean) =>
    filters.filter(isWanted).flatMap(({ name }) => filesOf.get(name) ?? []);
  const others = filesWith((filter) => !isForLfs(filter));
  await markUnchanged(checkout, others, env);
  // Files with any of them may come later, with a merge.
  const forStorage = filters.filter(isForStorage);
  if (forStorage.length > 0) {
    const settings = filtersForStorage(forStorage).map(settingText).join('');
    await appendFile(await ownSettings(checkout), settings);
  }
  if (filesWith(isForLfs).length === 0) return;
  // Writes those that the engineer has. Fails if Git LFS isn't installed.
  await runSafeGit(checkout, ['lfs', 'checkout'], { timeoutMs: WRITE_MS }).catch(() => undefined);
  // Removes those outside a sparse checkout again. Fails if it isn't one.
  await runSafeGit(checkout, ['sparse-checkout', 'reapply']).catch(() => undefined);
}

/** Returns the file with git's settings for this checkout alone. */
async function ownSettings(checkout: string): Promise<string> {
  const own = await gitFolder(checkout);
  const common = await sharedWith(own);
  if (own === common) return join(own, 'config');
  const git = (...args: string[]) => runSafeGit(checkout, ['config', ...args]);
  // Git only obeys this one if it is in that file.
  const ask = ['--file', join(common, 'config'), '--type=bool', 'extensions.worktreeConfig'];
  if ((await git(...ask).catch(() => '')) !== 'true\n') {
    // Git would otherwise apply these two to all checkouts.
    for (const key of ['core.bare', 'core.worktree']) {
      const value = await git('--file', join(common, 'config'), key).catch(() => 'false\n');
      if (value === 'false\n') continue;
      await git('--file', join(common, 'config.worktree'), key, value.replace(/\n$/, ''));
      await git('--file', join(common, 'config'), '--unset', key);
    }
    // Git would replace the file, and whatever command is running in another session could then write it.
    const text = settingText({ key: 'extensions.worktreeConfig', value: 'true' });
    await appendFile(join(common, 'config'), `\n${text}`);
  }
  return join(own, 'config.worktree');
}

/** Returns the files that have a filter, by its name. */
async function findFiltered(checkout: string): Promise<Map<string, string[]>> {
  const all = { maxOutputBytes: Infinity };
  const input = await runSafeGit(checkout, ['ls-files', '-z'], all);
  const check = ['check-attr', '-z', '--stdin', 'filter'];
  const fields = (await runSafeGit(checkout, check, { ...all, input })).split('\0');
  const found = new Map<string, string[]>();
  for (let at = 0; at + 2 < fields.length; at += 3) {
    const [file = '', , name = ''] = fields.slice(at, at + 3);
    if (name === 'unspecified') continue;
    const files = found.get(name) ?? [];
    found.set(name, files);
    files.push(file);
  }
  return found;
}

/**
 * Makes git's index say that the files are as they are stored. It only relies on that for files that are
 * older than itself, and passes all others through their filter again.
 */
async function markUnchanged(
  checkout: string,
  files: readonly string[],
  env: Readonly<Record<string, string>>,
): Promise<void> {
  if (files.length === 0) return;
  const before = new Date(Date.now() - 10_000);
  for (const file of files) {
    // Some may not be there, as in a sparse checkout.
    await lutimes(join(checkout, file), before, before).catch(() => undefined);
  }
  await runSafeGit(checkout, ['update-index', '-q', '--refresh'], { env, timeoutMs: WRITE_MS });
}
