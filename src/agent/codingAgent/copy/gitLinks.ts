import type { Dirent } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import { withPermissions } from './withPermissions.ts';

/** Git writes nothing here. Engineers do put their own links into these folders. */
const LEFT_ALONE = new Set(['hooks', 'info', 'modules']);

/**
 * Git writes through links. A link in place of its index, its log or its last message would lead what
 * Kelvo commits, outside the sandbox, into any of the engineer's files. Through one among the objects, it
 * would read from other repositories. Removes all links from a git folder in which commands work, and
 * returns their paths.
 */
export async function removeGitLinks(gitCommonDir: string): Promise<string[]> {
  const worktrees = join(gitCommonDir, 'worktrees');

  async function linksIn(folder: string): Promise<string[]> {
    const isTop = folder === gitCommonDir || dirname(folder) === worktrees;
    const list = () => readdir(folder, { withFileTypes: true });
    const entries: Dirent[] = await withPermissions(folder, list).catch(() => []);
    const found = entries.map(async (entry) => {
      if (isTop && LEFT_ALONE.has(entry.name)) return [];
      const path = join(folder, entry.name);
      if (entry.isDirectory()) return await linksIn(path);
      // Git would wait forever at a pipe.
      return entry.isSymbolicLink() || entry.isFIFO() ? [path] : [];
    });
    return (await Promise.all(found)).flat();
  }

  const links = await linksIn(gitCommonDir);
  await Promise.all(
    links.map((path) => withPermissions(dirname(path), () => rm(path, { force: true }))),
  );
  return links;
}
