/**
 * Git for folders in which the coding agent works. It runs with the engineer's own rights, outside the
 * sandbox, so it must not start any program that a repository can name.
 */
import { existsSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';

import { absoluteSearchPath } from '../../../shared/childEnvironment.ts';
import type { Env } from '../../../shared/env.ts';
import { outputOfGit } from '../../../shared/git.ts';
import { type ProgramOptions, runProgram } from '../../../shared/runProgram.ts';
import { terminalVariables } from '../../../shared/terminalPath.ts';
import { filtersForReading, filtersIn, isForLfs } from './filters.ts';
import { findSettings, type FoundSetting } from './foundSettings.ts';
import { settingVariables } from './gitSetting.ts';

const BIG_FILE = '64m';

/** The command line overrides every configuration file. */
const HARDENING_CONFIG = [
  'core.hooksPath=/dev/null',
  'core.fsmonitor=false',
  'core.sshCommand=',
  'diff.external=',
  'core.pager=cat',
  'protocol.ext.allow=never',
  'commit.gpgsign=false',
  'submodule.recurse=false',
  // A commit may start maintenance of the whole repository, including the engineer's, and that writes
  // through links.
  'maintenance.auto=false',
  // Larger files are copied and compared as a whole, without reading them into memory.
  `core.bigFileThreshold=${BIG_FILE}`,
  // Signatures are checked by a program that the configuration names.
  'log.showSignature=false',
];

const GLOBAL_OPTS_WITH_VALUE = [
  '-C',
  '-c',
  '--git-dir',
  '--work-tree',
  '--namespace',
  '--exec-path',
];

const SWITCHES: Readonly<Record<string, readonly string[]>> = {
  commit: ['--no-verify'],
  diff: diffSwitches(),
  log: diffSwitches(),
  show: diffSwitches(),
};

/**
 * To look into a repository inside the worktree, git starts another git there, which obeys that
 * repository's configuration.
 */
function diffSwitches(): string[] {
  return ['--no-ext-diff', '--no-textconv', '--ignore-submodules=dirty', '--submodule=short'];
}

const ENV_ALLOW =
  /^(PATH|HOME|USER|LOGNAME|TMPDIR|TZ|LANG|LC_.*|XDG_CONFIG_HOME|GIT_CONFIG_GLOBAL)$/;

export function safeGitEnv(
  env: Env = process.env,
  extra: Readonly<Record<string, string>> = {},
): Record<string, string> {
  const kept = Object.entries(env).filter(
    (entry): entry is [string, string] => entry[1] !== undefined && ENV_ALLOW.test(entry[0]),
  );
  return {
    ...Object.fromEntries(kept),
    ...(env['PATH'] !== undefined && { PATH: absoluteSearchPath(env['PATH']) }),
    GIT_TERMINAL_PROMPT: '0',
    GIT_PAGER: 'cat',
    GIT_EDITOR: 'true',
    // Failures are recognised by git's English messages. The encoding stays the engineer's.
    LANGUAGE: 'en',
    ...extra,
  };
}

export function hardenGitArgs(args: readonly string[]): string[] {
  const at = subcommandAt(args);
  const hardened = [...args];
  hardened.splice(at + 1, 0, ...(SWITCHES[args[at] ?? ''] ?? []));
  return [...HARDENING_CONFIG.flatMap((entry) => ['-c', entry]), ...hardened];
}

/** Returns the position of the subcommand, or the one after the last argument if there is none. */
function subcommandAt(args: readonly string[]): number {
  let at = 0;
  while (args[at]?.startsWith('-')) at += GLOBAL_OPTS_WITH_VALUE.includes(args[at] ?? '') ? 2 : 1;
  return at;
}

/**
 * Returns what keeps git to the repository that the folder's `.git` names. If a command breaks that
 * one, git looks further: for one made from the worktree's own files, with any configuration, or for
 * one above it.
 */
function ownRepository(folder: string) {
  if (!existsSync(join(folder, '.git'))) return { args: [], env: {} };
  return {
    args: ['-c', 'safe.bareRepository=explicit'],
    env: { GIT_CEILING_DIRECTORIES: dirname(folder) },
  };
}

/**
 * Returns what git obeys there, and the environment in which it does. This is looked up for each command,
 * because the repository's settings may have changed.
 */
async function findOwn(
  cwd: string,
  selectors: readonly string[] = [],
  added: Readonly<Record<string, string>> = {},
) {
  const terminal = await terminalVariables();
  const own = ownRepository(cwd);
  // Without the places of its settings, git wouldn't know what the engineer ignores, and what commands hide
  // there would come out.
  const env = safeGitEnv(
    { ...process.env, ...terminal },
    {
      // Some filters are only found in the terminal's search path, and so is the git that the engineer uses.
      PATH: absoluteSearchPath(
        [terminal.PATH, process.env['PATH']].filter(Boolean).join(delimiter),
      ),
      ...own.env,
      ...added,
    },
  );
  const args = [...own.args, ...selectors];
  return { args: own.args, env, settings: await findSettings(cwd, args, env) };
}

interface GitRunOptions extends Pick<ProgramOptions, 'signal' | 'input' | 'onStdout' | 'graceMs'> {
  /** Git's own variables, for example for an index file. */
  readonly env?: Readonly<Record<string, string>> | undefined;
  /** Defaults to no limit. */
  readonly timeoutMs?: number | undefined;
  readonly maxOutputBytes?: number | undefined;
}

const MB = 1024 * 1024;

/** Returns git's output. Rejects with git's own message. */
export async function runSafeGit(
  cwd: string,
  args: readonly string[],
  { env = {}, timeoutMs = Infinity, maxOutputBytes = 64 * MB, ...options }: GitRunOptions = {},
): Promise<string> {
  const own = await findOwn(cwd, args.slice(0, subcommandAt(args)), env);
  // Variables can hold any filter's name, but `-c` allows no "=" in it.
  const filters = settingVariables(filtersForReading(filtersIn(own.settings)));
  const result = await runProgram('git', [...own.args, ...hardenGitArgs(args)], {
    ...options,
    cwd,
    env: { ...own.env, ...filters, ...env },
    timeoutMs,
    maxOutputBytes,
  });
  return outputOfGit(result);
}

interface ScriptSettings {
  /** With these, every git command of a script is as safe as with `runSafeGit`. */
  readonly variables: Readonly<Record<string, string>>;
  /** The names of the filters without which no file may be added. */
  readonly filters: readonly string[];
  /** All of git's settings there. */
  readonly settings: readonly FoundSetting[];
}

/** Returns what a script needs that runs git in this folder. */
export async function scriptSettings(cwd: string): Promise<ScriptSettings> {
  const { args, env, settings } = await findOwn(cwd);
  const hardening = [...HARDENING_CONFIG, ...args.slice(1)].map((entry) => {
    const [, key = '', value = ''] = /^([^=]+)=(.*)$/.exec(entry) ?? [];
    return { key, value };
  });
  const filters = filtersIn(settings);
  return {
    variables: { ...env, ...settingVariables([...hardening, ...filtersForReading(filters)]) },
    filters: filters.filter((filter) => !isForLfs(filter)).map(({ name }) => name),
    settings,
  };
}
