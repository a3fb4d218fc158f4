import { existsSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { copyFile, mkdir, mkdtemp, rm, stat, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { addAll } from '../copy/addAll.ts';
import { filterVariables, runSafeGit } from '../git/safeGit.ts';
import { createDiffReader, DIFF_FORMAT, type FileDiff } from './readDiff.ts';

/**
 * Finds out what has changed in a worktree. What git writes for this is kept in a temporary folder, so
 * the worktree's index and the engineer's repository stay unchanged. Only one call may run at a time.
 */
export interface Snapshots {
  /**
   * Must be called before a change. The first time, everything that isn't committed yet counts as
   * changed.
   */
  begin(): Promise<void>;
  /** Reports each file that has changed since the last call. */
  reportChanges(onFile: (diff: FileDiff) => void): Promise<void>;
  /**
   * Marks the file's change as known. The first time, the same goes for everything that isn't committed
   * yet.
   */
  absorb(path: string): Promise<void>;
  dispose(): Promise<void>;
}

interface SnapshotOptions {
  readonly root: string;
  readonly gitCommonDir: string | undefined;
  /** How many lines of each file are kept. */
  readonly maxLines: number;
  readonly signal: AbortSignal;
}

/** A command can leave a file of any size that takes up no space. */
const GIT_MS = 15 * 60_000;

let ofThisProgram: string | undefined;

/**
 * Returns the folder in which all runs of this program keep their snapshots. Commands can't write to
 * it, although there are temporary files around it: git would follow a link in place of its index.
 */
function snapshotFolder(): string {
  if (ofThisProgram === undefined || !existsSync(ofThisProgram)) {
    const folder = mkdtempSync(join(realpathSync(tmpdir()), 'kelvo-coding-index-'));
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
    ofThisProgram = folder;
  }
  return ofThisProgram;
}

export async function createSnapshots({
  root,
  gitCommonDir = join(root, '.git'),
  maxLines,
  signal,
}: SnapshotOptions): Promise<Snapshots> {
  const folder = await mkdtemp(join(snapshotFolder(), 'run-'));
  const objects = join(folder, 'objects');
  const env = {
    GIT_INDEX_FILE: join(folder, 'index'),
    GIT_OBJECT_DIRECTORY: objects,
    // The path may contain the list's separator.
    GIT_ALTERNATE_OBJECT_DIRECTORIES: JSON.stringify(join(gitCommonDir, 'objects')),
  };
  const options = { env, signal, timeoutMs: GIT_MS, graceMs: 0 };

  /** The tree of the last snapshot. Undefined before the first. */
  let tree: string | undefined;

  /**
   * Starts with a copy of the real index, which tells git which files it doesn't need to read again.
   */
  async function start(): Promise<string> {
    const where = ['rev-parse', '--path-format=absolute', '--git-path', 'index', 'HEAD^{tree}'];
    const found = await runSafeGit(root, where);
    const [, index = '', head = ''] = /^([^]+)\n(\w+)\n$/.exec(found) ?? [];
    await mkdir(objects, { recursive: true });
    if (existsSync(index)) {
      const { atime, mtime } = await stat(index);
      await copyFile(index, env.GIT_INDEX_FILE);
      // Keeps the index's times. Otherwise, a file that was written after the index, but in the same
      // second, would pass for unchanged.
      await utimes(env.GIT_INDEX_FILE, atime, mtime);
    }
    await runSafeGit(root, ['read-tree', '--reset', head], options);
    return head;
  }

  const withFilters = (filters: Readonly<Record<string, string>>) => ({
    ...options,
    env: { ...env, ...filters },
  });

  /**
   * Updates the private index from the worktree, or from a single file. Returns the variables for
   * filters, which `writeTree` needs.
   */
  async function stage(path?: string): Promise<Record<string, string>> {
    if (path === undefined) return (await addAll(root, options)).filters;
    const filters = await filterVariables(root, [], options);
    // Git refuses ignored files, which are in no snapshot anyway.
    const add = ['add', '-A', '--', `:(literal)${path}`];
    await runSafeGit(root, add, withFilters(filters)).catch(() => undefined);
    return filters;
  }

  const writeTree = async (filters: Readonly<Record<string, string>>) =>
    (await runSafeGit(root, ['write-tree'], withFilters(filters))).trim();

  return {
    async begin() {
      tree ??= await start();
    },
    async reportChanges(onFile) {
      const before = (tree ??= await start());
      const filters = await stage();
      let hasChanges = false;
      const reader = createDiffReader(maxLines, (diff) => {
        hasChanges = true;
        onFile(diff);
      });
      await runSafeGit(root, ['diff', '--cached', ...DIFF_FORMAT, before, '--'], {
        ...options,
        maxOutputBytes: Infinity,
        onStdout: reader.take,
      });
      reader.finish();
      if (hasChanges) tree = await writeTree(filters);
    },
    async absorb(path) {
      const isFirst = tree === undefined;
      if (isFirst) await start();
      tree = await writeTree(await stage(isFirst ? undefined : path));
    },
    // If anything can't be removed, the system clears it together with the folder around it.
    dispose: () =>
      rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined),
  };
}
