import { existsSync } from 'node:fs';
import { join } from 'node:path';

import { shellWord } from '../../../shared/shellWord.ts';
import { closedFilters, withoutFilters } from '../git/filters.ts';
import type { FoundSetting } from '../git/foundSettings.ts';
import { gitFolder, sharedWith } from '../git/gitFolders.ts';
import { scriptSettings } from '../git/safeGit.ts';
import type { Submodule } from '../git/submodules.ts';
import { createOpenShell, type OpenShell } from '../sandbox/openShell.ts';
import type { RunSandbox, ScriptOptions } from '../sandbox/runSandbox.ts';
import { MOVE } from './scripts.ts';

/** A folder with a repository. */
export interface Checkout {
  /**
   * Runs a shell script there, mostly for its git commands. It finds git's own folder in `$dir`. Rejects
   * with the message of what has failed, and then says which script it was.
   */
  run(script: string, options?: ScriptOptions): Promise<string>;
  /** The names of the engineer's filters, other than the one for large files. */
  readonly filters: readonly string[];
  /** The large files that have already moved to the other side. */
  readonly moved: Set<string>;
}

/** The engineer's. Git runs there with their rights, so it starts no program that the repository names. */
export interface Worktree extends Checkout {
  readonly side: 'worktree';
  readonly root: string;
  /** Git's own folder for it. */
  readonly dir: string;
  /** The one that all checkouts of the repository share. */
  readonly common: string;
  /** Git's settings there. */
  readonly settings: readonly FoundSetting[];
  /** Ends what is running there, and lets nothing else start. */
  close(): void;
}

/** The run's copy, or a submodule in it. Whatever git starts there is in the sandbox. */
export interface Copy extends Checkout {
  readonly side: 'copy';
}

/** In quotes, each path is a single line of plain letters, whatever it contains. */
const SETTINGS = [
  'core.quotepath=true',
  'core.fsmonitor=false',
  'core.hookspath=/dev/null',
  'i18n.commitencoding=UTF-8',
];

const GIT = {
  GIT_CONFIG_PARAMETERS: SETTINGS.map(shellWord).join(' '),
  // Otherwise, git would show one commit or file in place of another.
  GIT_NO_REPLACE_OBJECTS: '1',
};

/** Commands can make git print anything, without end. This is enough for 300,000 files. */
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024;

interface Place {
  readonly root: string;
  /** Git's own folder for it. */
  readonly dir: string;
  /** Comes before each script. */
  readonly guard?: string;
}

async function runIn(
  shell: Pick<RunSandbox, 'run'>,
  { root, dir, guard = '' }: Place,
  script: string,
  { args = [], ...options }: ScriptOptions = {},
): Promise<string> {
  const name = /^# (\S+\.sh):/.exec(script)?.[1] ?? script.trim().split('\n', 1)[0]!.slice(0, 60);
  const output: Buffer[] = [];
  let bytesLeft = MAX_OUTPUT_BYTES;
  const onStdout = (bytes: Buffer) => {
    bytesLeft -= bytes.length;
    if (bytesLeft < 0) throw new Error(`Git printed far too much.\nin ${name}`);
    output.push(bytes);
  };
  const within = `cd -P "$1" && dir=$2 && shift 2 && {\n${guard}\n${script}\n}`;
  const result = await shell.run(within, { onStdout, ...options, args: [root, dir, ...args] });
  if (result.code === 0) return Buffer.concat(output).toString();
  throw new Error(`${result.stderr.trim() || `git ended with code ${result.code}`}\nin ${name}`);
}

/** After that long without a script, the engineer's shell ends. */
const IDLE_MS = 10_000;

/**
 * Returns the engineer's worktree. The settings are read once, because no command can change them. One
 * shell runs all scripts, because starting a process from this program takes longer than most of what git
 * does.
 */
export async function engineersCheckout(root: string): Promise<Worktree> {
  const [{ variables, filters, settings }, dir] = await Promise.all([
    scriptSettings(root),
    gitFolder(root),
  ]);
  const common = await sharedWith(dir);
  // Nobody else can read what is in there.
  const env = { ...variables, ...GIT, TMPDIR: dir };
  let shell: OpenShell | undefined;
  let running = 0;
  let idle: NodeJS.Timeout | undefined;
  let isClosed = false;
  const end = () => {
    shell?.close();
    shell = undefined;
  };
  return {
    side: 'worktree',
    root,
    dir,
    common,
    filters,
    settings,
    moved: new Set(),
    async run(script, options) {
      if (isClosed) throw new Error('It takes too long.');
      if (!existsSync(root)) throw new Error(`The worktree ${root} is missing.`);
      clearTimeout(idle);
      running += 1;
      shell ??= createOpenShell({ launcher: [], cwd: '/', env });
      try {
        return await runIn(shell, { root, dir }, script, options);
      } finally {
        running -= 1;
        if (running === 0) idle = setTimeout(end, IDLE_MS).unref();
      }
    },
    close() {
      isClosed = true;
      end();
    },
  };
}

export const OUTERMOST: Submodule = { path: '', repository: '' };

/**
 * A few kilobytes of git's folders can stand for any number of files, and git keeps them all in memory. And a
 * command may have put something else in the folder's place.
 */
const GUARD = 'ulimit -d 8000000 2> /dev/null; [ "$PWD" = "$ROOT" ] || exit';

/** Git only takes that long if something holds it up, or if there are millions of files. */
const STUCK_MS = 60_000;

/** Returns the run's copy, or a submodule in it. */
export function copyCheckout(
  sandbox: RunSandbox,
  { path, repository }: Submodule,
  filters: readonly string[],
): Copy {
  const root = join(sandbox.folders.copy, path);
  const dir = join(sandbox.folders.copy, '.git', repository);
  const variables = {
    ...GIT,
    IS_COPY: 'yes',
    ROOT: root,
    ...(repository && { GIT_DIR: dir, GIT_WORK_TREE: root }),
    ...(!sandbox.isGuarded && { IS_UNGUARDED: 'yes' }),
  };
  // They may run what is in the copy.
  const filterVariables = (script: string) =>
    !sandbox.isGuarded && (script === MOVE ? withoutFilters : closedFilters)(filters);
  return {
    side: 'copy',
    filters,
    moved: new Set(),
    run: (script, { env, ...options } = {}) =>
      runIn(sandbox, { root, dir, guard: GUARD }, script, {
        timeoutMs: STUCK_MS,
        ...options,
        env: { ...variables, ...filterVariables(script), ...env },
      }),
  };
}
