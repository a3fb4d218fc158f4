import { existsSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { copyFile, mkdir, mkdtemp, rm, stat, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { runSafeGit } from '../safeGit.ts';
import { addAll } from './addAll.ts';
import { createDiffReader, DIFF_FORMAT, type FileDiff } from './readDiff.ts';

/**
 * Finds out what changed in a worktree. What git writes for that lies in a temporary folder: neither
 * the worktree's index nor the engineer's repository gets anything of it. One call at a time.
 */
export interface Snapshots {
  /** Call it before a change. At first, whatever isn't committed yet counts as changed. */
  begin(): Promise<void>;
  /** Tells each file that changed since the last call. */
  tellChanges(onFile: (diff: FileDiff) => void): Promise<void>;
  /** The file's change is known already. At first, so is everything that isn't committed yet. */
  absorb(path: string): Promise<void>;
  dispose(): Promise<void>;
}

export interface SnapshotOptions {
  readonly root: string;
  readonly gitCommonDir: string | undefined;
  /** So many lines of each file are kept. */
  readonly maxLines: number;
  readonly signal: AbortSignal;
}

let ofThisProgram: string | undefined;

/**
 * Where all runs of this program keep theirs. No command may write there, though temporary files lie
 * around it: git would follow a link in place of its index.
 */
export function snapshotFolder(): string {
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
    // The list's separator may stand in a path.
    GIT_ALTERNATE_OBJECT_DIRECTORIES: JSON.stringify(join(gitCommonDir, 'objects')),
  };
  const options = { env, signal, graceMs: 0 };
  const git = async (...args: string[]) => (await runSafeGit(root, args, options)).trim();

  /** The last snapshot's tree; none before the first. */
  let tree: string | undefined;

  /** Takes the real index along: git then knows which files it needn't read again. */
  async function start(): Promise<string> {
    const where = ['rev-parse', '--path-format=absolute', '--git-path', 'index'];
    const index = (await runSafeGit(root, where)).replace(/\n$/, '');
    await mkdir(objects, { recursive: true });
    if (existsSync(index)) {
      const { atime, mtime } = await stat(index);
      await copyFile(index, env.GIT_INDEX_FILE);
      // A file that was written after the index, within the same second, would pass for unchanged.
      await utimes(env.GIT_INDEX_FILE, atime, mtime);
    }
    await git('read-tree', '--reset', 'HEAD');
    return await git('rev-parse', 'HEAD^{tree}');
  }

  /** Brings the private index up to date with the worktree, or with the one file of it. */
  async function stage(path?: string): Promise<void> {
    if (path === undefined) await addAll(root, options);
    // Git refuses an ignored file, which is in no snapshot.
    else await git('add', '-A', '--', `:(literal)${path}`).catch(() => undefined);
  }

  return {
    async begin() {
      tree ??= await start();
    },
    async tellChanges(onFile) {
      const before = (tree ??= await start());
      await stage();
      const reader = createDiffReader(maxLines, onFile);
      const diff = runSafeGit(root, ['diff', '--cached', ...DIFF_FORMAT, before], {
        ...options,
        maxOutputBytes: Infinity,
        onStdout: reader.take,
      });
      [tree] = await Promise.all([git('write-tree'), diff]);
      reader.finish();
    },
    async absorb(path) {
      const isFirst = tree === undefined;
      if (isFirst) await start();
      await stage(isFirst ? undefined : path);
      tree = await git('write-tree');
    },
    // What can't be removed is left to the system, which clears the folder that it lies in.
    dispose: () =>
      rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined),
  };
}
