/**
 * Repositories inside the worktree. A command can create them, with settings that no diff shows, and
 * `git status` in the worktree starts another git in each, which runs what these settings name.
 */
import { isUtf8 } from 'node:buffer';
import { existsSync } from 'node:fs';
import { chmod, lstat, readFile, readlink, realpath, writeFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';

import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { type GitSetting, settingText } from '../git/gitSetting.ts';
import { safeGitEnv } from '../git/safeGit.ts';
import { MAX_POINTER_BYTES } from './gitFolders.ts';

/** Settings that name no program and no file that git writes or obeys. */
const HARMLESS =
  /^(core\.(repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf|eol|sparsecheckout(cone)?)|extensions\.[a-z]+|user\.(name|email)|lfs\.repositoryformatversion|remote\.[^]+\.(url|pushurl|fetch|tagopt|promisor|partialclonefilter)|branch\.[^]+\.(remote|merge|rebase)|submodule\.([^]+\.)?(url|active))$/;

const READ_MS = 10_000;

/**
 * Removes settings from a file, except for harmless ones and those in the file `before`. What was there is
 * passed to `moveOut` first.
 */
export async function cleanGitSettings(
  path: string,
  before: string,
  moveOut: () => Promise<void>,
): Promise<void> {
  const found = await lstat(path).catch(() => undefined);
  if (!found || found.isDirectory()) return;
  let kept: readonly GitSetting[] = [];
  if (found.isFile()) {
    // A command may have removed permissions, which the engineer would restore.
    await chmod(path, 0o644);
    const settings = await readSettings(path);
    // Git does nothing in a repository whose settings it can't read.
    if (!settings) return;
    const known = (await readSettings(before))?.map(settingText) ?? [];
    kept = settings.filter(
      (setting) =>
        setting !== UNREADABLE && (isHarmless(setting) || known.includes(settingText(setting))),
    );
    if (kept.length === settings.length) return;
  }
  // A link could lead anywhere.
  await moveOut();
  await writeFile(path, kept.map(settingText).join(''));
}

/** An address with two colons starts the program named before them. */
const isHarmless = ({ key, value }: GitSetting) => HARMLESS.test(key) && !value?.includes('::');

/** Stands for all settings of a file that takes too long to read. */
const UNREADABLE: GitSetting = { key: '', value: undefined };

/** Returns undefined if git can't read the file. */
export async function readSettings(path: string): Promise<readonly GitSetting[] | undefined> {
  if (!existsSync(path)) return undefined;
  const list = ['config', '--file', path, '--no-includes', '--list', '-z'];
  // Runs elsewhere, because git would first look at the repository around it.
  const options = { cwd: '/', env: safeGitEnv(), timeoutMs: READ_MS };
  const { code, stdout, reason } = await runProgram('git', list, options);
  if (reason) return [UNREADABLE];
  return code === 0 ? stdout.split('\0').slice(0, -1).map(readSetting) : undefined;
}

function readSetting(entry: string): GitSetting {
  const [, key = '', value] = /^([^\n]*)(?:\n([^]*))?$/.exec(entry) ?? [];
  return { key, value };
}

/**
 * Returns whether a `.git` or `commondir` leads git to a repository in the worktree. Elsewhere, commands
 * may have written settings that nobody cleans.
 */
export async function leadsToRepository(root: string, pointer: string): Promise<boolean> {
  const found = await lstat(pointer);
  if (found.isDirectory()) return true;
  if (!found.isFile() && !found.isSymbolicLink()) return false;
  if (found.size > MAX_POINTER_BYTES) return false;
  const content = await (found.isFile() ? readFile(pointer) : readlink(pointer, 'buffer'));
  // Anything else would lead git elsewhere than the decoded text leads us.
  if (!isUtf8(content)) return false;
  const start = found.isFile() && basename(pointer).toLowerCase() === '.git' ? 'gitdir: ' : '';
  const path = content
    .toString()
    .slice(start.length)
    .replace(/(?<![\r\n])[\r\n]+$/, '');
  const target = await realpath(resolve(dirname(pointer), path)).catch(() => undefined);
  if (!target || !isWithin(root, target)) return false;
  return await lstat(join(target, 'HEAD')).then(
    () => true,
    () => false,
  );
}
