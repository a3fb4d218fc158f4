import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';

import type { FoundSetting } from '../git/foundSettings.ts';
import { gitFolder } from '../git/gitFolders.ts';
import { scriptSettings } from '../git/safeGit.ts';
import { createOpenShell, type OpenShell } from '../sandbox/openShell.ts';
import type { RunSandbox, ScriptOptions } from '../sandbox/runSandbox.ts';

/** A folder with a repository: the engineer's worktree, or the run's copy of it. */
export interface Checkout {
  /**
   * Runs a shell script there, mostly for its git commands. It finds git's own folder in `$dir`. Rejects
   * with the message of what has failed.
   */
  run(script: string, options?: ScriptOptions): Promise<string>;
  /** Where a second index may be kept for a while. */
  readonly spareIndex: string;
  /** The names of the engineer's filters, other than the one for large files. */
  readonly filters: readonly string[];
  /** Whether it is the copy, where filters may run and nothing belongs to the engineer alone. */
  readonly isCopy: boolean;
}

export interface EngineersCheckout extends Checkout {
  /** Its folder. */
  readonly root: string;
  /** Git's settings there. */
  readonly settings: readonly FoundSetting[];
}

/** After that long without a script, the engineer's shell ends. */
const IDLE_MS = 10_000;

/**
 * Returns the engineer's worktree. Git runs there with their rights, so it starts no program that the
 * repository names. The settings are read once, because no command can change them. One shell runs all
 * scripts, because starting a process from this program takes longer than most of what git does.
 */
export async function engineersCheckout(
  root: string,
  spareIndex: string,
): Promise<EngineersCheckout> {
  const [{ variables, filters, settings }, dir] = await Promise.all([
    scriptSettings(root),
    gitFolder(root),
  ]);
  // Nobody else can read what is in the first one.
  const tmp = isAbsolute(spareIndex) ? dirname(spareIndex) : tmpdir();
  const env = { ...variables, TMPDIR: tmp };
  let shell: OpenShell | undefined;
  let running = 0;
  let idle: NodeJS.Timeout | undefined;
  const end = () => {
    shell?.close();
    shell = undefined;
  };
  return {
    root,
    spareIndex,
    filters,
    settings,
    isCopy: false,
    async run(script, { args = [], ...options } = {}) {
      clearTimeout(idle);
      running += 1;
      shell ??= createOpenShell({ launcher: [], cwd: '/', env });
      const output: Buffer[] = [];
      const onStdout = (bytes: Buffer) => void output.push(bytes);
      try {
        const within = `cd "$1" && dir=$2 && shift 2 && {\n${script}\n}`;
        const result = await shell.run(within, {
          onStdout,
          ...options,
          args: [root, dir, ...args],
        });
        if (result.code === 0) return Buffer.concat(output).toString();
        if (!existsSync(root)) throw new Error(`The worktree ${root} is missing.`);
        throw new Error(result.stderr.trim() || `git ended with code ${result.code}`);
      } finally {
        running -= 1;
        if (running === 0) idle = setTimeout(end, IDLE_MS).unref();
      }
    },
  };
}

/** Commands can make git print anything there, without end. */
const MAX_OUTPUT_BYTES = 256 * 1024 * 1024;

/** A repository inside another one. */
export interface Submodule {
  /** Its folder, seen from the outermost checkout. */
  readonly path: string;
  /** Its repository, seen from the outermost one. Both are the same in every checkout. */
  readonly repository: string;
}

export const OUTERMOST: Submodule = { path: '', repository: '' };

/**
 * Returns the run's copy, or a submodule's folder in it. Whatever git starts there is in the sandbox.
 * Scripts fail if a command has put something else in the folder's place.
 */
export function copyCheckout(
  sandbox: RunSandbox,
  { path, repository }: Submodule = OUTERMOST,
  filters: readonly string[] = [],
): Checkout {
  const root = join(sandbox.folders.copy, path);
  const dir = join(sandbox.folders.copy, '.git', repository);
  return {
    spareIndex: join(dir, 'kelvo-index'),
    filters,
    isCopy: true,
    async run(script, { args = [], env, ...options } = {}) {
      const output: Buffer[] = [];
      let bytesLeft = MAX_OUTPUT_BYTES;
      const onStdout = (bytes: Buffer) => {
        bytesLeft -= bytes.length;
        if (bytesLeft < 0) throw new Error('Git printed far too much.');
        output.push(bytes);
      };
      const within = `cd -P "$1" && [ "$PWD" = "$1" ] && dir=$2 && shift 2 && {\n${script}\n}`;
      const result = await sandbox.run(within, {
        onStdout,
        ...options,
        args: [root, dir, ...args],
        env: { ...env, ...(repository && { GIT_DIR: dir, GIT_WORK_TREE: root }) },
      });
      if (result.code === 0) return Buffer.concat(output).toString();
      throw new Error(result.stderr.trim() || `git ended with code ${result.code}`);
    },
  };
}
