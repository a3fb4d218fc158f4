/** What the operating system lets commands write and read. */
import { dirname, join } from 'node:path';

import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { type Env, envText } from '../../../shared/env.ts';
import type { GitAccess } from './gitAccess.ts';

export const SANDBOX_EXEC = '/usr/bin/sandbox-exec';

/**
 * Returns the program that runs the sandbox. A development build may use another one that understands
 * the same profile.
 */
export function sandboxProgram(isPackaged: boolean, env: Env = process.env): string {
  return (isPackaged ? undefined : envText(env, 'KELVO_SANDBOX_EXEC')) ?? SANDBOX_EXEC;
}

/** None of the paths may contain links, because the sandbox checks where they lead. */
export interface ProfileOptions {
  readonly engineersHome: string;
  /** The only folders that commands may write to. */
  readonly writable: readonly string[];
  /** Those of the Mac's own in which commands may write too. */
  readonly macFolders?: readonly string[];
  /** Files and folders in the engineer's home folder that commands may read. */
  readonly readable?: readonly string[];
  /** Files among these that they may not read. */
  readonly secrets?: readonly string[];
  /** Folders outside it that they may not read either. */
  readonly hidden?: readonly string[];
  /** The git folders of the worktree, which commands can read. */
  readonly git?: GitAccess | undefined;
  /** Whether they can also commit there. */
  readonly mayCommit?: boolean | undefined;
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
/**
 * What the system does for a command happens outside the sandbox, with the engineer's rights and Kelvo's
 * permissions.
 */
const ASKED_OF_SYSTEM = [
  // To start programs, as `open`, `osascript` and `launchctl` do.
  'lsopen',
  'appleevent-send',
  'job-creation',
  // To show another disk in place of any folder of the engineer's, such as a repository's hooks.
  'file-mount',
  // To change any program's settings, as `defaults` does. Those of a terminal say what it starts.
  'user-preference-write',
  // To type into any window, and to debug any program.
  'hid-control',
  'mach-priv-task-port',
  'device-camera',
  'device-microphone',
];

const TERMINALS = '(regex "^/dev/ttys[0-9]+$")';
/** Tests need these. */
const MAC_DATABASES = String.raw`^/private/tmp/(\.s\.PGSQL\.[0-9]+|mysqlx?\.sock)$`;

/** Returns the sandbox's profile, with one rule per line. If two rules conflict, the later one wins. */
export function sandboxProfile(options: ProfileOptions): string {
  const { engineersHome, writable: own, macFolders: mac = [], git, mayCommit = false } = options;
  const writable = [...own, ...mac];
  const checkouts = git?.checkouts.filter((path) => !isWithin(path, engineersHome)) ?? [];
  // Other programs' temporary files are next to the commands' own. Kelvo's contain meetings.
  const systemTmp = mac.slice(-1).map((path) => dirname(path));
  const hidden = [engineersHome, ...(options.hidden ?? []), ...checkouts, ...systemTmp];
  const readable = [...writable, ...(options.readable ?? []), ...(git?.readable ?? [])];
  const closed = subpaths(hidden);
  const open = subpaths(readable);
  const above = literals(foldersAbove(readable, hidden));
  const kept = [...literals(own), ...subpaths(git ? [git.entry] : [])];
  return [
    '(version 1)',
    '(allow default)',
    '(deny file-write*)',
    rule('allow file-write*', subpaths([...writable, '/dev'])),
    // Kelvo starts the next command in these folders, so no link may take their place.
    rule('deny file-write*', kept),
    ...(git && mayCommit ? commitRules(git) : []),
    // Tools look for settings in each folder above the worktree, and many fail if they find a file there
    // that they can't read. So no command learns that it exists.
    rule('deny file-read*', closed),
    rule('allow file-read*', open),
    rule('allow file-read-metadata', above),
    `(if (defined? 'file-test-existence) (begin ${rule('deny file-test-existence', closed)} ${rule('allow file-test-existence', [...open, ...above])}))`,
    // A second name for a file or a socket would open it wherever that name is allowed.
    `(if (defined? 'file-link) (begin (deny file-link) ${rule('allow file-link', subpaths(writable))} ${rule('deny file-link', kept)}))`,
    // What is typed into a terminal can be read there. A command may use those that it has opened
    // itself.
    rule('deny file-read* file-write*', [
      TERMINALS,
      ...subpaths([...(options.secrets ?? []), ...(git?.secrets ?? [])]),
    ]),
    `(allow file-read* file-write* (require-all ${TERMINALS} (extension "com.apple.sandbox.pty")))`,
    // The keychain, the clipboard and whoever mounts disks are reached through services, not as files.
    '(deny mach-lookup (global-name "com.apple.SecurityServer") (global-name "com.apple.pasteboard.1") (global-name "com.apple.DiskArbitration.diskarbitrationd"))',
    // A name that this version of macOS doesn't know would make it reject the whole profile.
    ...ASKED_OF_SYSTEM.map((name) => `(if (defined? '${name}) (deny ${name}))`),
    // At a certain signal, a Node program starts to take orders from anybody who connects to it. That
    // includes this program.
    "(if (defined? 'same-sandbox) (begin (deny signal) (allow signal (target same-sandbox))))",
    rule('deny network-outbound', [...closed, ...subpaths(SOCKET_FOLDERS)]),
    rule('allow network-outbound', [...subpaths(writable), `(regex ${quoted(MAC_DATABASES)})`]),
  ].join('\n');
}

/**
 * macOS gives each user three neighbouring folders for temporary files, caches and more, and some
 * programs ask the system for them. A variable leads commands to a folder inside each.
 */
export function macFolders(systemTmp: string, suffix: string): string[] {
  if (!/^\/private\/var\/folders\/[^/]+\/[^/]+\/T$/.test(systemTmp)) return [];
  return ['0', 'C', 'T'].map((name) => join(dirname(systemTmp), name, suffix));
}

/** Returns the folders that lead to these paths and are themselves hidden. */
function foldersAbove(paths: readonly string[], hidden: readonly string[]): string[] {
  const above = new Set<string>();
  for (const path of paths) {
    let folder = dirname(path);
    for (; hidden.some((each) => isWithin(each, folder)); folder = dirname(folder))
      above.add(folder);
  }
  return [...above];
}

/** Returns the rules with which git can commit, but not change what it obeys. */
function commitRules({ folders, files, obeyed }: GitAccess): string[] {
  const places = [...subpaths(folders), ...literals(files)];
  const without = (type: string) =>
    `(deny file-write-create (require-all ${rule('require-any', places)} (vnode-type ${type})))`;
  return [
    rule('allow file-write*', places),
    rule('deny file-write*', [...literals(folders), ...subpaths(obeyed)]),
    // Git writes through links, so nothing may run without this rule.
    without('SYMLINK'),
    // It waits for whoever writes into a pipe.
    `(if (defined? 'FIFO) ${without('FIFO')})`,
  ];
}

const rule = (head: string, entries: readonly string[]) => `(${[head, ...entries].join(' ')})`;
const subpaths = (paths: readonly string[]) => paths.map((path) => `(subpath ${quoted(path)})`);
const literals = (paths: readonly string[]) => paths.map((path) => `(literal ${quoted(path)})`);
const quoted = (text: string) => `"${text.replace(/[\\"]/g, String.raw`\$&`)}"`;
