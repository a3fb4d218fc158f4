/** Where a session's commands work, and Kelvo's own git with them. */
import { chmodSync, existsSync, statSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { delimiter, dirname, isAbsolute, join } from 'node:path';

import { absoluteSearchPath } from '../../../shared/childEnvironment.ts';
import { type ProgramOptions, type ProgramResult, runProgram } from '../../../shared/runProgram.ts';
import { replaceFile } from '../../../shared/settingsFile.ts';
import { shellWord } from '../../../shared/shellWord.ts';
import { CERTIFICATES, terminalVariables } from '../../../shared/terminalPath.ts';
import { cutText } from '../../../shared/text.ts';
import { gitFolder } from '../git/gitFolders.ts';
import { scriptSettings } from '../git/safeGit.ts';
import {
  folderVariables,
  goSettings,
  linkedFolders,
  prepareHome,
  readableInHome,
  searchedFiles,
  toolsInHome,
} from './commandHome.ts';
import { haveCommandsWorked, noteCommands } from './commandsMark.ts';
import { commandVariables } from './commandVariables.ts';
import { gitAccess } from './gitAccess.ts';
import { settingsForCommands } from './gitSettings.ts';
import { addPackages } from './packages.ts';
import { macFolders, SANDBOX_EXEC, sandboxProfile } from './profile.ts';
import { cachesIn, makeRunFolders, removeUnused } from './runFolders.ts';

export interface RunSandbox {
  /** The worktree, without links. */
  readonly root: string;
  /** Whether there is a sandbox. Without one, no command runs; Kelvo's own scripts run directly. */
  readonly isGuarded: boolean;
  /** Prepares the home folder for commands. Each of them waits for that. */
  prepareCommands(): Promise<void>;
  /** Runs one of the model's commands in the worktree, in a sandbox of its own. */
  runCommand(command: string, limits: CommandLimits): Promise<ProgramResult>;
  /**
   * Runs a script of Kelvo's own in the worktree and returns its output. It can't write to the git folders.
   * Rejects with the script's message.
   */
  run(script: string, options?: ScriptOptions): Promise<string>;
  /** The same, but the script can commit. No file is added without its filter. */
  commit(script: string, ...args: string[]): Promise<string>;
  /** Ends everything that is still running there. */
  close(): Promise<void>;
}

type CommandLimits = Pick<ProgramOptions, 'timeoutMs' | 'signal' | 'onStdout' | 'onStderr'>;

export interface ScriptOptions extends Pick<
  ProgramOptions,
  'maxOutputBytes' | 'onStdout' | 'signal'
> {
  /** The script's `$1`, `$2` and so on. */
  readonly args?: readonly string[];
  readonly input?: string | Buffer;
  /** Defaults to two minutes. */
  readonly timeoutMs?: number;
}

export interface SandboxOptions {
  readonly worktree: string;
  /**
   * Folders outside the engineer's home folder that commands may not read, such as the program's data.
   */
  readonly hidden?: readonly string[] | undefined;
  readonly sandboxExec?: string | undefined;
  /** The search path of the engineer's terminal. */
  readonly shellPath?: string | undefined;
}

/** The engineer's caches may hold hundreds of thousands of files. */
const PREPARE_MS = 10 * 60_000;
/** A large repository on a slow disk. */
const COMMIT_MS = 15 * 60_000;
/** Commands can leave something that holds up git forever, such as a pipe in place of a file. */
const SCRIPT_MS = 2 * 60_000;
/** They can also make it print without end. */
const MAX_SCRIPT_BYTES = 64 * 1024 * 1024;
const MAX_MESSAGE_CHARS = 4_000;

/** Starts faster than bash. Where it isn't installed, `sh` is another shell. */
const SHELL = existsSync('/bin/dash') ? '/bin/dash' : '/bin/sh';

/** Git's settings in Kelvo's own scripts. They override all others. */
const OWN_GIT = {
  'core.fsmonitor': 'false',
  'core.hookspath': '/dev/null',
  'core.splitindex': 'false',
  'i18n.commitencoding': 'UTF-8',
};

/** Makes git read and write files as they are stored, or refuse to add those that need a filter. */
const withoutFilters = (filters: readonly string[], isRequired = false) =>
  Object.fromEntries(
    filters.flatMap((name) => [
      ...['clean', 'smudge', 'process'].map((kind) => [`filter.${name}.${kind}`, '']),
      [`filter.${name}.required`, String(isRequired)],
    ]),
  ) as Record<string, string>;

const gitParameters = (settings: Readonly<Record<string, string>>) => ({
  GIT_CONFIG_PARAMETERS: Object.entries(settings)
    .map((setting) => setting.map(shellWord).join('='))
    .join(' '),
});

/**
 * Doesn't wait until the sandbox has started, so it is the first script that fails if it can't. Rejects if
 * there is no worktree, or if nothing may run there.
 */
export async function openSandbox(options: SandboxOptions): Promise<RunSandbox> {
  const { worktree, hidden = [], sandboxExec = SANDBOX_EXEC, shellPath } = options;
  const root = await realpath(worktree).catch(() => {
    throw new Error(`The worktree ${worktree} is missing.`);
  });
  const engineersHome = await realpath(homedir());
  const folders = await makeRunFolders({ engineersHome, worktree: root, sandboxExec });
  const { isGuarded, home, tmp } = folders;
  const own = await gitFolder(root);
  if (!isGuarded && haveCommandsWorked(own)) {
    throw new Error(
      "Commands have worked in this session before, and Kelvo's sandbox doesn't start any more. What they have left could do anything without it, so Kelvo can't go on here. You can still open the session, hand it off or delete it.",
    );
  }
  const { settings, filters, variables } = await scriptSettings(root);
  const git = await settingsForCommands(root, engineersHome, settings);
  // A program started from the Dock only learns these from the terminal.
  const terminal = await terminalVariables();
  const engineersEnv = { ...(await goSettings(engineersHome)), ...process.env, ...terminal };
  const searchPath = await withoutLinks(shellPath ?? process.env['PATH'] ?? '');
  const javaHome = await withoutLinks(process.env['JAVA_HOME'] ?? terminal.JAVA_HOME ?? '');
  const repository = isGuarded ? await gitAccess(root, settings) : undefined;
  const toolPath = [searchPath, join(javaHome, 'bin')].join(delimiter);
  const tools = await toolsInHome(engineersHome, toolPath, repository?.checkouts);
  // Where no command can add a filter that Kelvo's own git would run.
  const ownConfig = join(dirname(home), 'gitconfig');
  await replaceFile(ownConfig, git.config);
  const access = {
    engineersHome,
    writable: [root, home, tmp],
    macFolders: macFolders(await realpath(tmpdir()), folders.macSuffix),
    readable: [
      ...(await readableInHome(engineersHome, [
        ...tools.folders,
        ...CERTIFICATES.flatMap((name) => engineersEnv[name] ?? []),
      ])),
      ...git.files,
      ownConfig,
      ...(await searchedFiles(engineersHome)),
    ],
    hidden: [
      ...(await Promise.all([...hidden, cachesIn(engineersHome)].map(resolveLinks))),
      ...(await linkedFolders(engineersHome)),
    ],
    secrets: tools.secrets,
    git: repository,
  };
  const env = {
    ...commandVariables(engineersEnv, searchPath, folderVariables(folders)),
    ...(javaHome && { JAVA_HOME: javaHome }),
    ...git.variables,
  };
  const ownEnv = {
    ...env,
    // Outside a sandbox, git must not do what the repository says.
    ...(!isGuarded && variables),
    // No program of the worktree starts, since these scripts may run without a sandbox.
    PATH: absoluteSearchPath(searchPath),
    HOME: engineersHome,
    TMPDIR: tmp,
    ENGINEERS_HOME: engineersHome,
    GIT_CONFIG_GLOBAL: ownConfig,
    // Failures are recognised by git's English messages.
    LANGUAGE: 'en',
  };
  const readOnlyGit = sandboxProfile(access);
  const commitsToGit = sandboxProfile({ ...access, mayCommit: true });
  const closing = new AbortController();

  async function start(
    profile: string,
    args: readonly string[],
    { signal, ...more }: Partial<ProgramOptions>,
  ): Promise<ProgramResult> {
    keepOpen(root);
    const launcher = isGuarded ? [sandboxExec, '-p', profile] : ['/usr/bin/env'];
    const [program = '', ...rest] = [...launcher, SHELL, '-c', ...args];
    return await runProgram(program, rest, {
      cwd: root,
      env,
      timeoutMs: PREPARE_MS,
      maxOutputBytes: Infinity,
      endsWithUs: true,
      ...more,
      signal: AbortSignal.any([closing.signal, ...(signal ? [signal] : [])]),
    });
  }

  async function runScript(
    profile: string,
    script: string,
    { args = [], ...more }: ScriptOptions,
    added: Readonly<Record<string, string>>,
  ): Promise<string> {
    const result = await start(profile, [script, 'sh', ...args], {
      env: { ...ownEnv, ...added },
      timeoutMs: SCRIPT_MS,
      maxOutputBytes: more.onStdout ? Infinity : MAX_SCRIPT_BYTES,
      ...more,
    });
    if (result.code !== 0 || result.reason) throw new Error(messageOf(result));
    return result.stdout;
  }

  let isPrepared: Promise<void> | undefined;
  let isNoted: Promise<void> | undefined;
  const note = () => (isNoted ??= noteCommands(own));
  async function prepare(): Promise<void> {
    if (!isGuarded) return;
    const script = `${prepareHome(engineersHome, git)}\n${UNSHARE_FOLDERS}`;
    const args = [script, 'sh', ...(access.git?.folders ?? [])];
    await start(commitsToGit, args, { env: { ...ownEnv, HOME: home } });
    void removeUnused(engineersHome);
  }

  const sandbox: RunSandbox = {
    root,
    isGuarded,
    prepareCommands: () => (isPrepared ??= prepare()),
    async runCommand(command, limits) {
      await sandbox.prepareCommands();
      await note();
      return await start(commitsToGit, [runWithPackages(engineersHome, own), command], limits);
    },
    async run(script, options = {}) {
      // These scripts only compare files. For that, Git LFS stores each that has changed. The next run
      // removes this folder.
      const largeFiles = { 'lfs.storage': join(tmp, 'kelvo-changes/lfs') };
      const settings = { ...OWN_GIT, ...largeFiles, ...withoutFilters(filters) };
      return await runScript(readOnlyGit, script, options, gitParameters(settings));
    },
    async commit(script, ...args) {
      const limits = { args, timeoutMs: COMMIT_MS };
      if (!isGuarded) {
        const settings = { ...OWN_GIT, ...withoutFilters(filters, true) };
        return await runScript(commitsToGit, script, limits, gitParameters(settings));
      }
      // Filters may be programs of the worktree.
      await sandbox.prepareCommands();
      await note();
      const added = { HOME: home, ...gitParameters(OWN_GIT) };
      return await runScript(commitsToGit, `${UNSHARE_FILES}\n${script}`, limits, added);
    },
    async close() {
      closing.abort();
      await isPrepared;
    },
  };
  return sandbox;
}

const WHY_STOPPED = {
  aborted: 'The command was stopped.',
  missing: 'The command could not be started.',
  output: 'The command printed too much.',
  timeout: 'The command took too long.',
};

const messageOf = ({ code, reason, stderr }: ProgramResult) =>
  cutText(`${reason ? WHY_STOPPED[reason] : ''} ${stderr}`.trim(), MAX_MESSAGE_CHARS) ||
  `It ended with code ${code}.`;

/** Returns a script whose argument is the command, which has no input. `own` is git's folder for the worktree. */
const runWithPackages = (engineersHome: string, own: string) => `
{
# Otherwise, nobody without the engineer's key could go on with a rebase that they have started.
signing=${shellWord(`${own}/rebase-merge/gpg_sign_opt`)}
[ ! -e "$signing" ] || rm -f "$signing"
(${addPackages(engineersHome)})
${UNSHARE_FILES}
} < /dev/null > /dev/null 2>&1
# Maven would stop if it can't be read.
[ -d "$JAVA_HOME" ] || unset JAVA_HOME
# After a stop, git needs a moment to remove its locks.
trap 'sleep 0.2' TERM
/bin/bash -c "$0" < /dev/null`;

/**
 * Some package managers link their files to a store that all of the engineer's projects use. Whoever writes
 * into such a file changes it everywhere, so each gets a copy. Links within the worktree stay.
 */
const UNSHARE_FILES = `
shared() { find . -type f -links +1 "$@"; }
[ ! "$(shared -print | head -n 1)" ] || shared -print0 | perl -0 -MFile::Copy -ne '
  chomp;
  my @found = lstat or next;
  my $file = "@found[0, 1]";
  push @{ $names{$file} }, $_;
  $found{$file} = \\@found;
  END {
    my $new;
    $SIG{TERM} = sub { unlink $new; exit };
    for my $file (grep { @{ $names{$_} } < $found{$_}[3] } keys %names) {
      my @found = @{ $found{$file} };
      for my $name (@{ $names{$file} }) {
        # Another session may copy the same one. If this is killed, git removes files with such a name.
        $new = $name =~ s{[^/]*\\z}{"tmp_obj_" . rand}er;
        copy($name, $new) && utime(@found[8, 9], $new) && chmod($found[2] & 0777, $new) && rename $new, $name
          or unlink $new;
      }
    }
  }'`;

/** The same in the folders that are its arguments: clones on the same disk have linked commits. */
const UNSHARE_FOLDERS = `
for folder; do
  (cd "$folder" && {${UNSHARE_FILES}
  })
done`;

/** A command can have closed its own folder, and then nothing could start there, not even to open it. */
function keepOpen(root: string): void {
  const { mode } = statSync(root);
  if ((mode & 0o700) !== 0o700) chmodSync(root, mode | 0o700);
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
