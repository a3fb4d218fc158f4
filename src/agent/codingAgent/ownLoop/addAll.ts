import { existsSync } from 'node:fs';
import { join } from 'node:path';

import { blankFilters, type GitRunOptions, runSafeGit } from '../safeGit.ts';

const NUL = 0;
const SLASH = 47;
const LINK_MODE = Buffer.from('160000 ');

type AddOptions = Pick<GitRunOptions, 'env' | 'signal' | 'graceMs'>;

/**
 * Adds every change in the worktree to the index, except for repositories inside it, and returns their
 * folders. A command can create such a repository, and git would obey its configuration.
 */
export async function addAll(root: string, options: AddOptions = {}): Promise<string[]> {
  const [nested, withoutFilters] = await Promise.all([
    nestedRepositories(root, options),
    blankFilters(root),
  ]);
  const leftOut = nested.map((path) => `:(exclude,literal)${path}`);
  const env = { ...options.env, ...withoutFilters };
  await runSafeGit(root, ['add', '-A', '--', '.', ...leftOut], { ...options, env });
  return nested;
}

async function nestedRepositories(root: string, options: AddOptions): Promise<string[]> {
  const found: string[] = [];
  let rest: Buffer = Buffer.alloc(0);
  const take = (bytes: Buffer): void => {
    const all = rest.length > 0 ? Buffer.concat([rest, bytes]) : bytes;
    let start = 0;
    for (let end = all.indexOf(NUL); end >= 0; end = all.indexOf(NUL, start)) {
      const isLink = all.subarray(start, start + LINK_MODE.length).equals(LINK_MODE);
      if (isLink) found.push(all.toString('utf8', all.indexOf('\t', start) + 1, end));
      else if (all[end - 1] === SLASH) found.push(all.toString('utf8', start, end - 1));
      start = end + 1;
    }
    rest = all.subarray(start);
  };
  const list = ['ls-files', '-c', '-o', '--exclude-standard', '-s', '-z'];
  await runSafeGit(root, list, { ...options, onStdout: take, maxOutputBytes: Infinity });
  // There is nothing to look into if a submodule isn't checked out.
  return found.filter((path) => existsSync(join(root, path, '.git')));
}
