import { delimiter, isAbsolute } from 'node:path';

import type { Env } from './env.ts';

/** What programs need in order to find themselves, their user's files and their language. */
const NEEDED =
  /^(PATH|HOME|USER|LOGNAME|SHELL|TMPDIR|TZ|LANG|LC_\w+|XDG_\w+|SSH_AUTH_SOCK|SYSTEMROOT|WINDIR|COMSPEC|PATHEXT|TEMP|TMP|USERPROFILE|APPDATA|LOCALAPPDATA|PROGRAMDATA|PROGRAMFILES)$/i;

/**
 * An environment for programs that this one starts. Its own may hold tokens and keys, and variables
 * such as `GIT_DIR` that would lead the other program astray.
 */
export function childEnvironment(
  own: Env = process.env,
  added: Readonly<Record<string, string>> = {},
): Record<string, string> {
  const kept: Record<string, string> = {};
  for (const [name, value] of Object.entries(own)) {
    if (value === undefined || !NEEDED.test(name)) continue;
    kept[name] = /^PATH$/i.test(name) ? absoluteSearchPath(value) : value;
  }
  return { ...kept, ...added };
}

/**
 * Without "." and the like, for which an empty entry stands too: a program that works in a repository
 * would be looked for there, and whoever writes into it could put one of their own in its place.
 */
export function absoluteSearchPath(path: string): string {
  return path
    .split(delimiter)
    .filter((folder) => isAbsolute(folder))
    .join(delimiter);
}

/** For programs that show a window, which others must not: they would ask there for a password. */
export function windowEnvironment(own: Env = process.env): Record<string, string> {
  const added: Record<string, string> = {};
  for (const name of ['DISPLAY', 'WAYLAND_DISPLAY', 'XAUTHORITY', 'DBUS_SESSION_BUS_ADDRESS']) {
    const value = own[name];
    if (value !== undefined) added[name] = value;
  }
  return childEnvironment(own, added);
}
