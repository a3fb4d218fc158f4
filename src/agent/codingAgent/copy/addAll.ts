import { existsSync } from 'node:fs';
import { join } from 'node:path';

import {
  type FilterOptions,
  filterVariables,
  type GitRunOptions,
  runSafeGit,
} from '../git/safeGit.ts';
import { submoduleGitDir } from './submodules.ts';

const NUL = 0;
const SLASH = 47;
const LINK_MODE = Buffer.from('160000 ');

type AddOptions = Pick<GitRunOptions, 'env' | 'signal' | 'timeoutMs' | 'graceMs'> & FilterOptions;

/**
 * Adds every change in the worktree to the index, except for what is in repositories inside it. A command
 * can create such a repository, and git would obey its configuration. Returns their folders, and the
 * variables that decide which filters run, for further commands on the same index.
 */
export async function addAll(
  root: string,
  { adding, ...options }: AddOptions = {},
): Promise<{ nested: string[]; filters: Record<string, string> }> {
  const [nested, filters] = await Promise.all([
    nestedRepositories(root, options),
    filterVariables(root, [], { env: options.env, adding }),
  ]);
  // As input, because a name can consist of any bytes, and an argument only of text.
  const leftOut = nested.flatMap((path) => ['\0:(exclude,literal)', path]);
  const input = Buffer.concat(['.', ...leftOut].map((part) => Buffer.from(part)));
  const env = { ...options.env, ...filters };
  const add = ['add', '-A', '--pathspec-from-file=-', '--pathspec-file-nul'];
  await runSafeGit(root, add, { ...options, env, input });
  const paths = nested.map(String);
  const guarded = await Promise.all(paths.map((path) => submoduleGitDir(root, join(root, path))));
  const submodules = paths.filter((_path, at) => guarded[at]);
  if (submodules.length > 0) {
    // This only reads which commit is checked out in each. A command may have moved them.
    const update = ['update-index', '--add', '-z', '--stdin'];
    await runSafeGit(root, update, { ...options, env, input: `${submodules.join('\0')}\0` });
  }
  return { nested: paths, filters };
}

async function nestedRepositories(root: string, options: GitRunOptions): Promise<Buffer[]> {
  const found: Buffer[] = [];
  let rest: Buffer = Buffer.alloc(0);
  const take = (bytes: Buffer): void => {
    const all = rest.length > 0 ? Buffer.concat([rest, bytes]) : bytes;
    let start = 0;
    for (let end = all.indexOf(NUL); end >= 0; end = all.indexOf(NUL, start)) {
      const isLink = all.subarray(start, start + LINK_MODE.length).equals(LINK_MODE);
      if (isLink) found.push(all.subarray(all.indexOf('\t', start) + 1, end));
      else if (all[end - 1] === SLASH) found.push(all.subarray(start, end - 1));
      start = end + 1;
    }
    rest = all.subarray(start);
  };
  const list = ['ls-files', '-c', '-o', '--exclude-standard', '-s', '-z'];
  await runSafeGit(root, list, { ...options, onStdout: take, maxOutputBytes: Infinity });
  // There is nothing to look into if a submodule isn't checked out.
  return found.filter((path) =>
    existsSync(Buffer.concat([Buffer.from(`${root}/`), path, Buffer.from('/.git')])),
  );
}
