import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';

import type { SandboxRules } from './readProfile.ts';

/**
 * The arguments with which bubblewrap keeps the rules. `unreadable` is a file that nobody may read: it
 * takes the place of whatever is hidden. `tmp` takes that of the system's temporary files, where other
 * programs' sockets lie.
 */
export function bubblewrapArgs(rules: SandboxRules, unreadable: string, tmp: string): string[] {
  const { writable, fixed, controlFiles, home, hidden, readable, closed } = rules;
  const mounts = new Map<string, string[]>();
  const mount = (path: string, ...args: string[]) => mounts.set(path, args);
  // Another run's worktree can go in the meantime.
  const mountExisting = (kind: '--bind' | '--ro-bind', paths: readonly string[]) => {
    for (const path of paths) if (existsSync(path)) mount(path, `${kind}-try`, path, path);
  };

  for (const path of ['/tmp', '/var/tmp']) mount(path, '--bind', tmp, path);
  if (existsSync('/dev/shm')) mount('/dev/shm', '--perms', '1777', '--tmpfs', '/dev/shm');
  for (const path of hidden) {
    if (existsSync(path) && !path.startsWith(`${home}/`)) mount(path, '--tmpfs', path);
  }
  mountExisting('--ro-bind', readable);
  mountExisting(
    '--bind',
    writable.filter((path) => path !== '/dev'),
  );
  // What is mounted onto itself can't be renamed, replaced or removed.
  for (const path of fixed.filter(existsSync)) {
    mount(path, statSync(path).isDirectory() ? '--bind' : '--ro-bind', path, path);
  }
  for (const path of controlFiles ? findControlFiles(fixed, controlFiles) : []) {
    const takesFiles = isOnlyKept(path, controlFiles) && !takesNothingNew(path, controlFiles);
    mountExisting(takesFiles ? '--bind' : '--ro-bind', [path]);
  }
  for (const path of closed.filter(existsSync)) {
    if (statSync(path).isDirectory()) mount(path, '--perms', '0000', '--tmpfs', path);
    else mount(path, '--ro-bind', unreadable, path);
  }

  const shown = [...mounts.keys()];
  const isWayTo = (path: string) => shown.some((other) => `${other}/`.startsWith(`${path}/`));
  for (const entry of readdirSync(home, { withFileTypes: true })) {
    const path = join(home, entry.name);
    if (isWayTo(path)) continue;
    // What could be read in it isn't there: a command that looks for it must not hear that it is hidden.
    const leadsOn = readable.some((other) => other.startsWith(`${path}/`));
    if (entry.isDirectory()) mount(path, '--perms', leadsOn ? '0111' : '0000', '--dir', path);
    else mount(path, '--ro-bind', unreadable, path);
  }
  mount(home, '--tmpfs', home);
  // The key ring is asked for there.
  if (existsSync('/run/user')) mount('/run/user', '--tmpfs', '/run/user');

  const depth = (path: string) => path.split('/').length;
  const outerFirst = [...mounts].toSorted(([a], [b]) => depth(a) - depth(b));
  const inner = outerFirst.flatMap(([, args]) => args);
  return [...SYSTEM, ...inner, '--remount-ro', home, ...NO_RIGHTS];
}

const SYSTEM = [
  ['--ro-bind', '/', '/'],
  // In the system's own, the engineer's terminals can be read and written, and cameras too.
  ['--dev', '/dev'],
  // In the system's own, other programs' variables can be read, keys among them.
  ['--unshare-pid', '--proc', '/proc'],
].flat();

/** Root could read whatever is hidden. */
const NO_RIGHTS = ['--cap-drop', 'ALL', '--die-with-parent'];

/** Folders that hold no such files but a great many others. */
const CONTENT = new Set(['objects', 'refs', 'logs', 'lfs']);

/** The files and folders that exist and mustn't change, in the repositories among those kept in place. */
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

/** None once another run has taken the folder away. */
function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

/** Whatever comes to be in such a folder meanwhile was made outside the walls. */
export const takesNothingNew = (folder: string, pattern: RegExp | undefined): boolean =>
  pattern?.test(`${folder}/x`) ?? false;

/** A folder that stays where it is and takes files all the same. */
function isOnlyKept(path: string, pattern: RegExp | undefined): boolean {
  const isFolder = statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
  return isFolder && !pattern?.test(`${path}/x/x`);
}
