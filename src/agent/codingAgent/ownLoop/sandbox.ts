/**
 * The walls around every shell command that a model asks for. The operating system keeps them up,
 * whatever the model makes of its instructions.
 */
import { dirname } from 'node:path';

import { type Env, envText } from '../../../shared/env.ts';
import { escapePattern } from '../../../shared/text.ts';

export const SANDBOX_EXEC = '/usr/bin/sandbox-exec';

/** A development build may name another program that understands the same profile. */
export function sandboxProgram(isPackaged: boolean, env: Env = process.env): string {
  return (isPackaged ? undefined : envText(env, 'KELVO_SANDBOX_EXEC')) ?? SANDBOX_EXEC;
}

/** All paths without links in them: the sandbox looks at what they lead to. */
export interface SandboxFolders {
  readonly worktree: string;
  /** Where the worktree's repository keeps its objects and branches; none without a repository. */
  readonly gitCommonDir: string | undefined;
  /** Files and folders among those above that stay as they are. */
  readonly readOnly?: readonly string[];
  readonly home: string;
  /** Folders outside it that are nobody's business either. */
  readonly hidden?: readonly string[];
  /** Where temporary files may be written. */
  readonly tmpRoots: readonly string[];
}

/** Toolchains, caches and git's configuration: no build works without them. */
const HOME_READ_SUBPATHS = [
  '.nvm',
  '.npm',
  '.node-gyp',
  '.cache',
  '.cargo',
  '.rustup',
  '.pyenv',
  '.local',
  '.bun',
  '.deno',
  '.volta',
  '.asdf',
  '.rbenv',
  '.gem',
  '.sdkman',
  '.gradle',
  '.m2',
  '.pnpm-store',
  '.yarn',
  'go',
  '.config/git',
  'Library/Caches',
  'Library/pnpm',
  'Library/Python',
];

const HOME_READ_LITERALS = [
  '.gitconfig',
  '.gitignore_global',
  '.CFUserTextEncoding',
  '.tool-versions',
  '.python-version',
  '.nvmrc',
];

/** Credentials that lie in the folders above. */
const HOME_READ_DENY_LITERALS = [
  '.cargo/credentials',
  '.cargo/credentials.toml',
  '.gem/credentials',
  '.config/git/credentials',
];

const HOME_WRITE_SUBPATHS = [
  '.cache',
  '.npm',
  '.node-gyp',
  '.cargo/registry',
  '.cargo/git',
  '.gradle/caches',
  '.m2/repository',
  '.pnpm-store',
  '.yarn/berry/cache',
  'Library/Caches',
  'go/pkg/mod',
  '.local/share/uv',
  '.bun/install/cache',
];

/** One rule a line; where two meet, the later one holds. */
export function sandboxProfile(folders: SandboxFolders): string {
  const { worktree, gitCommonDir, readOnly = [], home, hidden = [], tmpRoots } = folders;
  const own = [worktree, ...(gitCommonDir === undefined ? [] : [gitCommonDir])];
  const inHome = (paths: readonly string[]) => paths.map((path) => `${home}/${path}`);
  return [
    '(version 1)',
    '(allow default)',
    '(deny file-write*)',
    rule('allow file-write*', [
      ...subpaths([...own, ...tmpRoots, ...inHome(HOME_WRITE_SUBPATHS), '/dev']),
    ]),
    rule('deny file-write*', [
      // A command that replaced these could have git obey a repository of its own.
      ...literals([...own, `${worktree}/.git`]),
      ...subpaths(readOnly),
      ...(gitCommonDir === undefined ? [] : [`(regex ${quoted(controlFiles(gitCommonDir))})`]),
    ]),
    rule('deny file-read-data', subpaths([home, ...hidden])),
    rule('allow file-read-data', [
      ...subpaths([...own, ...inHome(HOME_READ_SUBPATHS)]),
      ...literals(inHome(HOME_READ_LITERALS)),
    ]),
    rule('deny file-read-data', literals(inHome(HOME_READ_DENY_LITERALS))),
    // The keychain is asked for, not read as a file.
    '(deny mach-lookup (global-name "com.apple.SecurityServer"))',
  ].join('\n');
}

const rule = (head: string, entries: readonly string[]) => `(${[head, ...entries].join(' ')})`;
const subpaths = (paths: readonly string[]) => paths.map((path) => `(subpath ${quoted(path)})`);
const literals = (paths: readonly string[]) => paths.map((path) => `(literal ${quoted(path)})`);
const quoted = (text: string) => `"${text.replace(/[\\"]/g, String.raw`\$&`)}"`;

/**
 * What git runs or obeys, in the repository itself, in its linked worktrees and in its submodules, and
 * the folders that hold it: one made elsewhere could take their place. Objects and branches aren't
 * among it, so commits work.
 */
function controlFiles(gitCommonDir: string): string {
  const folder = escapePattern(gitCommonDir);
  const files = String.raw`(hooks|modules)(/.*)?|info(/attributes)?|config(\.worktree)?|commondir|gitdir`;
  const names = `worktrees(/[^/]+)?|(worktrees/[^/]+/)?(${files})`;
  // A Mac's files are found in any letter case.
  return `^${folder}/(${names.replace(/[a-z]/g, (letter) => `[${letter}${letter.toUpperCase()}]`)})$`;
}

/**
 * Where temporary files lie, for the folder that the system names. macOS gives each user three of
 * them side by side; anywhere else its parent is no temporary folder.
 */
export function temporaryRoots(systemFolder: string): string[] {
  const isOfUser = /^\/private\/var\/folders\/[^/]+\/[^/]+\/T$/.test(systemFolder);
  return [isOfUser ? dirname(systemFolder) : systemFolder, '/private/tmp'];
}

const ENV_ALLOW: ReadonlySet<string> = new Set([
  'PATH',
  'HOME',
  'USER',
  'LOGNAME',
  'SHELL',
  'TMPDIR',
  'TERM',
  'TZ',
  'LANG',
  'NVM_DIR',
  'JAVA_HOME',
  'ANDROID_HOME',
  'ANDROID_SDK_ROOT',
  'GOPATH',
  'GOROOT',
  'CARGO_HOME',
  'RUSTUP_HOME',
  'PYENV_ROOT',
  'PNPM_HOME',
  'BUN_INSTALL',
  'DENO_INSTALL',
  'VOLTA_HOME',
  'SDKMAN_DIR',
  'ASDF_DIR',
  'ASDF_DATA_DIR',
  'HOMEBREW_PREFIX',
  'HOMEBREW_CELLAR',
  'HOMEBREW_REPOSITORY',
]);

/** `loginPath` is the search path of the engineer's terminal, which a program from the Dock lacks. */
export function sandboxEnv(env: Env, loginPath?: string): Record<string, string> {
  const kept = Object.entries(env).filter(
    (entry): entry is [string, string] =>
      entry[1] !== undefined && (ENV_ALLOW.has(entry[0]) || entry[0].startsWith('LC_')),
  );
  return {
    ...Object.fromEntries(kept),
    ...(loginPath && { PATH: loginPath }),
    // Its own refusal tells the model better what to do than a bare permission error.
    PIP_REQUIRE_VIRTUALENV: '1',
  };
}

export function isSandboxDenial(output: string): boolean {
  return /operation not permitted/i.test(output);
}

const GLOBAL_INSTALLS = [
  /^(?:sudo\s+)?(?:pip3?(?:\.\d+)*|python3?(?:\.\d+)*\s+-m\s+pip)(?:\s+-\S+)*\s+install\b/,
  /^(?:sudo\s+)?npm\s+(?:i|install|add)\b.*\s(?:-g|--global)(?!\S)/s,
  /^yarn\s+global\s+add\b/,
  /^pnpm\s+(?:add|i|install)\b.*\s(?:-g|--global)(?!\S)/s,
  /^brew\s+(?:re)?install\b/,
  /^(?:cargo|gem|pipx|go)\s+install\b/,
  /^uv\s+tool\s+install\b/,
];

/** Only counted: it is the sandbox that keeps such a command from succeeding. */
export function isGlobalInstall(command: string): boolean {
  return command
    .split(/;|&&|\|\|?/)
    .some((part) => GLOBAL_INSTALLS.some((form) => form.test(part.trim())));
}
