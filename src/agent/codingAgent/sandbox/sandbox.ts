/**
 * The old way, which goes with `commandFolders.ts`: the sandbox around every shell command that a model asks for. The operating system enforces it, even
 * if the model ignores its instructions.
 */
import { dirname } from 'node:path';

import type { Env } from '../../../shared/env.ts';
import { escapePattern } from '../../../shared/text.ts';
import type { Submodule } from '../copy/submodules.ts';
import { type CommandFolders, macFolders } from './commandFolders.ts';
import { folderVariables, READABLE_IN_HOME } from './commandHome.ts';
import { commandVariables } from './commandVariables.ts';

export { SANDBOX_EXEC, sandboxProgram } from './profile.ts';

/** None of the paths may contain links, because the sandbox checks where they lead. */
interface SandboxFolders {
  readonly worktree: string;
  /**
   * Where the worktree's repository keeps its objects and branches. Undefined if there is no
   * repository.
   */
  readonly gitCommonDir: string | undefined;
  /** The repository from which it borrows commits. */
  readonly borrowed?: string | undefined;
  readonly submodules?: readonly Submodule[];
  /** Folders outside the engineer's home folder that commands may not read either. */
  readonly hidden?: readonly string[];
  /** Further files that commands may read. */
  readonly named?: readonly string[];
  readonly commands: CommandFolders;
  /** Where other programs write their temporary files. */
  readonly systemTmp: string;
}

/**
 * Where other programs listen, besides the home folder. They log in for the engineer, start containers
 * that can change any file, or run whatever is typed into a terminal.
 */
const SOCKET_FOLDERS = [
  '/opt/homebrew/var/run/watchman',
  '/private/tmp',
  '/private/var/folders',
  '/private/var/run/docker.sock',
  '/usr/local/var/run/watchman',
  '/var/lib/incus',
  '/var/lib/lxd',
  '/var/snap/lxd/common/lxd',
];
/** Tests need these. */
const MAC_DATABASES = String.raw`^/private/tmp/(\.s\.PGSQL\.[0-9]+|mysqlx?\.sock)$`;

/** Returns the sandbox's profile, with one rule per line. If two rules conflict, the later one wins. */
export function sandboxProfile(folders: SandboxFolders): string {
  const { worktree, gitCommonDir, borrowed, commands, systemTmp } = folders;
  const { submodules = [], hidden = [], named = [] } = folders;
  const home = commands.engineersHome;
  const repositories = [gitCommonDir, ...submodules.map(({ gitDir }) => gitDir)].filter(
    (folder) => folder !== undefined,
  );
  const lenders = [...(borrowed ? [borrowed] : []), ...submodules.map(({ original }) => original)];
  const own = [worktree, ...repositories, commands.home, commands.tmp];
  const writable = [...own, ...macFolders(systemTmp, commands.macSuffix)];
  const readable = [...own, ...lenders, ...READABLE_IN_HOME.map((path) => `${home}/${path}`)];
  const closed = subpaths([home, ...hidden]);
  const open = [...subpaths(readable), ...literals(named)];
  const above = literals(foldersAbove([...readable, ...named], home));
  return [
    '(version 1)',
    '(allow default)',
    '(deny file-write*)',
    rule('allow file-write*', subpaths([...writable, '/dev'])),
    rule('deny file-write*', [
      // By replacing these, a command could make git obey another repository.
      ...literals([...own, `${worktree}/.git`]),
      // Through these, git outside the sandbox could read other repositories for a command that can't.
      ...literals(
        repositories.flatMap((folder) =>
          ['objects', 'objects/info', 'objects/info/alternates'].map((name) => `${folder}/${name}`),
        ),
      ),
      ...repositories.map((folder) => `(regex ${quoted(controlFiles(folder))})`),
    ]),
    // Tools look for settings in each folder above the worktree, and many fail if they find a file there
    // that they can't read. So no command learns that it exists.
    rule('deny file-read*', closed),
    rule('allow file-read*', open),
    rule('allow file-read-metadata', above),
    `(if (defined? 'file-test-existence) (begin ${rule('deny file-test-existence', closed)} ${rule('allow file-test-existence', [...open, ...above])}))`,
    // The keychain is reached through a service, not as a file.
    '(deny mach-lookup (global-name "com.apple.SecurityServer"))',
    // Anything that the system starts for a command runs outside the sandbox, and `open`, `osascript`
    // and `launchctl` ask it to. A name that this version of macOS doesn't know would make it reject
    // the whole profile.
    ...['lsopen', 'appleevent-send', 'job-creation'].map(
      (name) => `(if (defined? '${name}) (deny ${name}))`,
    ),
    // At a certain signal, a Node program starts to take orders from anybody who connects to it. That
    // includes this program.
    "(if (defined? 'same-sandbox) (begin (deny signal) (allow signal (target same-sandbox))))",
    rule('deny network-outbound', [...closed, ...subpaths(SOCKET_FOLDERS)]),
    rule('allow network-outbound', [...subpaths(writable), `(regex ${quoted(MAC_DATABASES)})`]),
    // Without an entry, a rule applies to everything.
    ...(lenders.length > 0 ? [rule('deny file-read*', subpaths(lenders.map(encryptionKeys)))] : []),
  ].join('\n');
}

/** Returns the folders that lead to these paths, from the home folder on. */
function foldersAbove(paths: readonly string[], home: string): string[] {
  const above = new Set<string>();
  for (const path of paths) {
    let folder = dirname(path);
    for (; `${folder}/`.startsWith(`${home}/`); folder = dirname(folder)) above.add(folder);
  }
  return [...above];
}

/** Where git's usual filter for encrypted files keeps the keys to them. */
const encryptionKeys = (gitDir: string) => `${gitDir}/git-crypt`;

const rule = (head: string, entries: readonly string[]) => `(${[head, ...entries].join(' ')})`;
const subpaths = (paths: readonly string[]) => paths.map((path) => `(subpath ${quoted(path)})`);
const literals = (paths: readonly string[]) => paths.map((path) => `(literal ${quoted(path)})`);
const quoted = (text: string) => `"${text.replace(/[\\"]/g, String.raw`\$&`)}"`;

/**
 * Returns a pattern for everything that git runs or obeys, in the repository itself, in its linked
 * worktrees and in its submodules. It includes the folders around these files, because a new folder
 * could take their place. Objects and branches aren't included, so commits work.
 */
function controlFiles(gitCommonDir: string): string {
  const folder = escapePattern(gitCommonDir);
  const files = String.raw`(hooks|modules)(/.*)?|info(/attributes)?|config(\.worktree)?|commondir|gitdir`;
  const names = `worktrees(/[^/]+)?|(worktrees/[^/]+/)?(${files})`;
  // On a Mac, files are found in any letter case.
  return `^${folder}/(${names.replace(/[a-z]/g, (letter) => `[${letter}${letter.toUpperCase()}]`)})$`;
}

/** The old way. */
export function sandboxEnv(
  env: Env,
  loginPath?: string,
  commands?: CommandFolders,
): Record<string, string> {
  return commandVariables(env, loginPath, commands ? folderVariables(commands) : {});
}

export { isGlobalInstall, isSandboxDenial } from './commandOutcome.ts';
