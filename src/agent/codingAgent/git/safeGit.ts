/**
 * Git for folders in which the coding agent works. It runs with the engineer's own rights, outside the
 * sandbox, so it must not start any program that a repository can name.
 */
import { existsSync } from 'node:fs';
import { delimiter, dirname, join, resolve } from 'node:path';

import { absoluteSearchPath, childEnvironment } from '../../../shared/childEnvironment.ts';
import type { Env } from '../../../shared/env.ts';
import { type ProgramOptions, type ProgramResult, runProgram } from '../../../shared/runProgram.ts';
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
function ownRepository(cwd: string, args: readonly string[]) {
  let folder = cwd;
  for (let at = 0; at < subcommandAt(args); at += 1) {
    if (args[at] === '-C') folder = resolve(folder, args[at + 1] ?? '');
  }
  if (!existsSync(join(folder, '.git'))) return { args: [], env: {} };
  return {
    args: ['-c', 'safe.bareRepository=explicit'],
    env: { GIT_CEILING_DIRECTORIES: dirname(folder) },
  };
}

interface GitRunOptions extends Pick<ProgramOptions, 'signal' | 'input' | 'onStdout' | 'graceMs'> {
  /** Git's own variables, for example for an index file. */
  readonly env?: Readonly<Record<string, string>> | undefined;
  /** Defaults to no limit. */
  readonly timeoutMs?: number | undefined;
  readonly maxOutputBytes?: number | undefined;
}

/** Returns git's output. Rejects with git's own message. */
export async function runSafeGit(
  cwd: string,
  args: readonly string[],
  { env, timeoutMs = Infinity, maxOutputBytes = 64 * MB, ...options }: GitRunOptions = {},
): Promise<string> {
  const own = ownRepository(cwd, args);
  const result = await runProgram('git', [...own.args, ...hardenGitArgs(args)], {
    ...options,
    cwd,
    env: safeGitEnv(process.env, {
      ...(await placesOfSettings()),
      ...own.env,
      ...(mayFilter(args) && (await filterVariables(cwd, args, env))),
      ...env,
    }),
    timeoutMs,
    maxOutputBytes,
  });
  return outputOf('git', result);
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
  const own = ownRepository(cwd, []);
  const places = await placesOfSettings();
  const env = safeGitEnv(process.env, { ...places, PATH: await searchPath(), ...own.env });
  const hardening = [...HARDENING_CONFIG, ...own.args.slice(1)].map((entry) => {
    const [, key = '', value = ''] = /^([^=]+)=(.*)$/.exec(entry) ?? [];
    return { key, value };
  });
  const settings = await findSettings(cwd, own.args, env);
  const filters = filtersIn(settings);
  return {
    variables: { ...env, ...settingVariables([...hardening, ...filtersForReading(filters)]) },
    filters: filters.filter((filter) => !isForLfs(filter)).map(({ name }) => name),
    settings,
  };
}

interface ExecOptions {
  readonly cwd?: string | undefined;
  readonly env?: Env | undefined;
  readonly timeoutMs?: number | undefined;
}

const MB = 1024 * 1024;
const EXEC_TIMEOUT_MS = 30_000;
/** For adding a worktree, which makes git write every file of a repository that may be large. */
const CHECKOUT_TIMEOUT_MS = 15 * 60_000;

/** Runs any program to its end. Git is always hardened. Rejects with the program's own message. */
export async function nodeExec(
  file: string,
  args: readonly string[],
  { cwd = process.cwd(), env, timeoutMs }: ExecOptions = {},
): Promise<{ stdout: string }> {
  const maxOutputBytes = 8 * MB;
  if (file === 'git') {
    const limit = args[subcommandAt(args)] === 'worktree' ? CHECKOUT_TIMEOUT_MS : EXEC_TIMEOUT_MS;
    const options = { timeoutMs: timeoutMs ?? limit, maxOutputBytes };
    return { stdout: await runSafeGit(cwd, args, options) };
  }
  const result = await runProgram(file, args, {
    cwd,
    env: env ?? childEnvironment(),
    timeoutMs: timeoutMs ?? EXEC_TIMEOUT_MS,
    maxOutputBytes,
  });
  return { stdout: outputOf(file, result) };
}

function outputOf(program: string, { code, stdout, stderr, reason }: ProgramResult): string {
  if (code === 0 && !reason) return stdout;
  if (reason === 'missing') throw new Error(`${program} could not be started. Is it installed?`);
  const words = stderr.trim() || `${program} ended with code ${code}`;
  throw new Error(reason ? `${program} was stopped (${reason}): ${words}` : words);
}

const WITHOUT_FILES = [
  'branch',
  'cat-file',
  'check-attr',
  'commit-tree',
  'config',
  'fetch',
  'for-each-ref',
  'init',
  'ls-files',
  'ls-tree',
  'merge-base',
  'rev-list',
  'rev-parse',
  'symbolic-ref',
  'update-ref',
  'var',
];

/**
 * Returns whether the command may run filters. They run when git reads or writes files of the worktree.
 * Whenever it writes the index, it reads files that have just changed.
 */
function mayFilter(args: readonly string[]): boolean {
  const subcommand = args[subcommandAt(args)] ?? '';
  return (
    !WITHOUT_FILES.includes(subcommand) &&
    !(/^diff(-index)?$/.test(subcommand) && args.includes('--cached'))
  );
}

/**
 * Returns variables that decide which filters run. These are looked up for each command, because the
 * repository's may have changed. Variables can hold any name, but `-c` allows no "=" in it.
 */
async function filterVariables(
  cwd: string,
  args: readonly string[],
  env: GitRunOptions['env'],
): Promise<Record<string, string>> {
  const own = ownRepository(cwd, args);
  const path = await searchPath();
  const selectors = [...own.args, ...args.slice(0, subcommandAt(args))];
  const places = await placesOfSettings();
  const gitEnv = safeGitEnv(process.env, { ...places, PATH: path, ...own.env, ...env });
  const filters = filtersIn(await findSettings(cwd, selectors, gitEnv));
  return { PATH: path, ...settingVariables(filtersForReading(filters)) };
}

/**
 * Some filters are only found in the terminal's search path, and so is the git that the engineer uses.
 */
async function searchPath(): Promise<string> {
  const paths = [(await terminalVariables()).PATH, process.env['PATH']];
  return absoluteSearchPath(paths.filter(Boolean).join(delimiter));
}

/**
 * Returns the variables that say where the engineer's own settings are. Without these, git wouldn't know
 * what they ignore, and what commands hide there would come out.
 */
async function placesOfSettings(): Promise<Record<string, string>> {
  const { PATH: _, ...places } = await terminalVariables();
  return places;
}
