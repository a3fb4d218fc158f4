/** Where a run's commands work, and Kelvo's own git with them. */
import { chmodSync, statSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, isAbsolute } from 'node:path';

import { absoluteSearchPath } from '../../../shared/childEnvironment.ts';
import { type ProgramOptions, type ProgramResult, runProgram } from '../../../shared/runProgram.ts';
import {
  folderVariables,
  linkedFolders,
  prepareGit,
  prepareTools,
  readableInHome,
  searchedFiles,
} from './commandHome.ts';
import { commandVariables } from './commandVariables.ts';
import type { GitSettings } from './gitSettings.ts';
import { createOpenShell, type ScriptOptions, type ScriptResult, SHELL } from './openShell.ts';
import { addPackages } from './packages.ts';
import { macFolders, SANDBOX_EXEC, sandboxProfile } from './profile.ts';
import { parentFolders, removeUnused, type RunFolders } from './runFolders.ts';

export type { ScriptOptions, ScriptResult } from './openShell.ts';

export interface RunSandbox {
  readonly folders: RunFolders;
  /** Whether there is a sandbox. Without one, no command runs; Kelvo's own scripts run directly. */
  readonly isGuarded: boolean;
  /**
   * Runs one of the model's commands in the copy, in a sandbox of its own. That starts at once, and the
   * command when `isReady` has resolved, with whether the engineer has changed anything. Rejects if that does.
   */
  runCommand(
    command: string,
    limits: Pick<ProgramOptions, 'timeoutMs' | 'signal' | 'onStdout' | 'onStderr'>,
    isReady?: Promise<boolean>,
  ): Promise<ProgramResult>;
  /**
   * Runs a script of Kelvo's own in the copy, in the shell that stays open. One at a time, in order.
   * Rejects only if the shell can't be started or was stopped.
   */
  run(script: string, options?: ScriptOptions): Promise<ScriptResult>;
  /** Ends everything that is still running there. */
  close(): Promise<void>;
}

interface SandboxOptions {
  readonly folders: RunFolders;
  /** Folders of the engineer's objects and Git LFS files, which the copy uses as its own. */
  readonly alternates: readonly string[];
  /** The commands' `~/.gitconfig`, and the files that it names. */
  readonly git: GitSettings;
  /**
   * Folders outside the engineer's home folder that commands may not read, such as the program's data.
   */
  readonly hidden?: readonly string[];
  readonly sandboxExec?: string | undefined;
  /** The search path of the engineer's terminal. */
  readonly shellPath?: string | undefined;
}

/** The engineer's caches may hold hundreds of thousands of files. */
const PREPARE_MS = 10 * 60_000;

/** Doesn't wait until the sandbox has started, so it is the first script that fails if it can't. */
export async function openSandbox(options: SandboxOptions): Promise<RunSandbox> {
  const { folders, alternates, git, hidden = [], sandboxExec = SANDBOX_EXEC, shellPath } = options;
  const { isGuarded, engineersHome, copy } = folders;
  const profile = sandboxProfile({
    engineersHome,
    writable: [copy, folders.home, folders.tmp],
    macFolders: macFolders(await realpath(tmpdir()), folders.macSuffix),
    readable: [
      ...(await readableInHome(engineersHome)),
      ...alternates,
      ...git.files,
      ...(await searchedFiles(engineersHome)),
    ],
    hidden: [
      ...(await Promise.all([...hidden, ...parentFolders(engineersHome)].map(resolveLinks))),
      ...(await linkedFolders(engineersHome)),
    ],
  });
  const searchPath = await withoutLinks(shellPath ?? process.env['PATH'] ?? '');
  const env = commandVariables(process.env, searchPath, folderVariables(folders));
  // Kelvo's own scripts start no program of the copy, since they may run without a sandbox.
  const ownPath = absoluteSearchPath(searchPath);
  const ownEnv = { ...env, PATH: ownPath, ENGINEERS_HOME: engineersHome };
  const launcher = [sandboxExec, '-p', profile];
  const shell = createOpenShell({ launcher: isGuarded ? launcher : [], cwd: copy, env: ownEnv });
  const closing = new AbortController();

  function runSandboxed(
    script: string,
    more: Partial<ProgramOptions>,
    ...args: string[]
  ): Promise<ProgramResult> {
    keepOpen(copy);
    const signals = [closing.signal, ...(more.signal ? [more.signal] : [])];
    return runProgram(sandboxExec, ['-p', profile, SHELL, '-c', script, ...args], {
      cwd: copy,
      env,
      timeoutMs: PREPARE_MS,
      maxOutputBytes: Infinity,
      graceMs: 0,
      endsWithUs: true,
      ...more,
      signal: AbortSignal.any(signals),
    });
  }

  async function run(script: string, more?: ScriptOptions): Promise<ScriptResult> {
    keepOpen(copy);
    return await shell.run(script, more);
  }

  // Kelvo's own scripts come after this one, because they run in turn. The rest runs while they wait for
  // the engineer's git, and while the model thinks about its first step.
  const isPrepared = run(prepareGit(engineersHome, git.files), { args: [git.config] })
    .catch(() => undefined)
    .then(() => (isGuarded ? runSandboxed(prepareTools(), { env: ownEnv }) : undefined))
    .catch(() => undefined);
  void removeUnused(engineersHome, sandboxExec);
  return {
    folders,
    isGuarded,
    async runCommand(command, limits, isReady = Promise.resolve(false)) {
      await isPrepared;
      const input = isReady.then(
        (hasNews) => (hasNews ? 'news\n' : '\n'),
        () => '',
      );
      const result = await runSandboxed(runWhenReady(engineersHome), { ...limits, input }, command);
      await isReady;
      return result;
    },
    run,
    async close() {
      closing.abort();
      shell.close();
      await isPrepared;
    },
  };
}

/** Returns a script whose argument is the command, which has no input of its own. */
const runWhenReady = (engineersHome: string) => `
add_packages() { (${addPackages(engineersHome)}) < /dev/null > /dev/null 2>&1; }
add_packages
read -r news || exit
[ ! "$news" ] || add_packages
exec /bin/bash -c "$0" < /dev/null`;

/** A command can have closed its own folder, and then nothing could start there, not even to open it. */
function keepOpen(copy: string): void {
  const { mode } = statSync(copy);
  if ((mode & 0o700) !== 0o700) chmodSync(copy, mode | 0o700);
}

/** Returns the path without links, or unchanged if nothing is there. */
const resolveLinks = (path: string): Promise<string> => realpath(path).catch(() => path);

/**
 * Some version managers choose a tool by a link, in a folder that commands can't read. Returns the search
 * path with the folders to which its links lead.
 */
async function withoutLinks(searchPath: string): Promise<string> {
  const folders = searchPath.split(delimiter);
  const resolved = folders.map(async (path) =>
    isAbsolute(path) ? await resolveLinks(path) : path,
  );
  return (await Promise.all(resolved)).join(delimiter);
}
