import { homedir } from 'node:os';
import { join } from 'node:path';

/** Returns the path with the user's home folder in place of a leading `~`, as in a terminal. */
export function expandHome(path: string): string {
  return path === '~' || path.startsWith('~/') ? join(homedir(), path.slice(1)) : path;
}
