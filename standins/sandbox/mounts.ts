import { existsSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { join } from 'node:path';

import type { SandboxRules } from './readProfile.ts';

/**
 * Returns the arguments with which bubblewrap enforces the rules. What is hidden doesn't exist for the
 * command. `tmp` replaces the system's folder for temporary files, where other programs have their
 * sockets.
 */
export function bubblewrapArgs(rules: SandboxRules, tmp: string): string[] {
  const { writable, fixed, controlFiles, home, hidden, readable, closed } = rules;
  const mounts = new Map<string, string[]>();
  const mount = (path: string, ...args: string[]) => mounts.set(path, args);
  // Another run's worktree may disappear in the meantime.
  const mountExisting = (kind: '--bind' | '--ro-bind', paths: readonly string[]) => {
    for (const path of paths) if (existsSync(path)) mount(path, `${kind}-try`, path, path);
  };

  for (const path of ['/tmp', '/var/tmp']) mount(path, '--bind', tmp, path);
  mount('/run', '--tmpfs', '/run');
  mountExisting('--ro-bind', [...KEPT_IN_RUN.map((name) => join('/run', name)), nameServers()]);
  if (existsSync('/dev/shm')) mount('/dev/shm', '--perms', '1777', '--tmpfs', '/dev/shm');
  for (const path of hidden) {
    if (existsSync(path) && !path.startsWith(`${home}/`)) mount(path, '--tmpfs', path);
  }
  mountExisting('--ro-bind', readable);
  mountExisting(
    '--bind',
    writable.filter((path) => path !== '/dev'),
  );
  // Anything that is mounted on itself can't be renamed, replaced or removed.
  for (const path of fixed.filter(existsSync)) {
    mount(path, statSync(path).isDirectory() ? '--bind' : '--ro-bind', path, path);
  }
  for (const path of controlFiles ? findControlFiles(fixed, controlFiles) : []) {
    const takesFiles = isOnlyKept(path, controlFiles) && !takesNothingNew(path, controlFiles);
    mountExisting(takesFiles ? '--bind' : '--ro-bind', [path]);
  }
  for (const path of closed.filter(existsSync)) {
    if (statSync(path).isDirectory()) mount(path, '--perms', '0000', '--tmpfs', path);
    else mount(path, '--ro-bind', '/dev/null', path);
  }

  mount(home, '--tmpfs', home);

  const depth = (path: string) => path.split('/').length;
  const outerFirst = [...mounts].toSorted(([a], [b]) => depth(a) - depth(b));
  const inner = outerFirst.flatMap(([, args]) => args);
  // The folder's own path may be too long for browsers, which create sockets there.
  const shortest = ['--setenv', 'TMPDIR', '/tmp'];
  return [
    ...SYSTEM,
    ...inner,
    ...['/run', home].flatMap((path) => ['--remount-ro', path]),
    ...shortest,
    ...NO_RIGHTS,
  ];
}

const SYSTEM = [
  ['--ro-bind', '/', '/'],
  // Through the system's own, the engineer's terminals can be read and written, and cameras too.
  ['--dev', '/dev'],
  // Through the system's own, other programs' variables can be read, including keys.
  ['--unshare-pid', '--proc', '/proc'],
  // Root may change these settings without any rights, and the kernel starts programs that they name.
  ['--ro-bind', '/proc/sys', '/proc/sys'],
  // Programs draw their windows in memory that they share with the X server.
  '--unshare-ipc',
  // A signal to the command's own group would otherwise reach the guard, a Node program, which would then
  // take orders from anybody who connects to it.
  '--new-session',
].flat();

/**
 * What builds and tests need of the folder where the system's services listen. Others there start
 * programs, containers and virtual machines for the engineer, or open their key ring.
 */
const KEPT_IN_RUN = [
  'current-system',
  'media',
  'mysqld',
  'opengl-driver',
  'postgresql',
  'redis',
  'udev/data',
];

/** Returns the file that says where names are looked up. On many systems, it is in that folder. */
function nameServers(): string {
  const path = '/etc/resolv.conf';
  return existsSync(path) ? realpathSync(path) : path;
}

/** Root could read hidden files. */
const NO_RIGHTS = ['--cap-drop', 'ALL', '--die-with-parent'];

/** Folders that contain no such files, but a great many others. */
const CONTENT = new Set(['objects', 'refs', 'logs', 'lfs']);

/**
 * Returns the existing files and folders that must not change, in the repositories among those kept in
 * place.
 */
export function findControlFiles(fixed: readonly string[], pattern: RegExp): string[] {
  const look = (folder: string): string[] =>
    entriesOf(folder).flatMap((entry) => {
      const path = join(folder, entry.name);
      const found = pattern.test(path) ? [path] : [];
      const goesOn = entry.isDirectory() && !CONTENT.has(entry.name);
      return goesOn && (found.length === 0 || isOnlyKept(path, pattern))
        ? [...found, ...look(path)]
        : found;
    });
  const repositories = fixed.filter((path) => pattern.test(`${path}/config`) && existsSync(path));
  return [...new Set(repositories.flatMap(look))];
}

/** Empty if another run has deleted the folder. */
function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

/** Anything that appears in such a folder in the meantime was created outside the sandbox. */
export const takesNothingNew = (folder: string, pattern: RegExp | undefined): boolean =>
  pattern?.test(`${folder}/x`) ?? false;

/** Returns whether the folder stays where it is but still accepts files. */
function isOnlyKept(path: string, pattern: RegExp | undefined): boolean {
  const isFolder = statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
  return isFolder && !pattern?.test(`${path}/x/x`);
}
