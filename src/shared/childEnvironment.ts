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

/** Names of keys and tokens, whoever they belong to, and what is meant for this program alone. */
const WITHHELD =
  /^KELVO_|^NODE_OPTIONS$|KEYS?(?:_|$)|TOKEN|SECRET|PASS(?:WORD|WD|PHRASE)|CREDENTIAL|_PAT$/i;

/**
 * For programs that show a window or use the machine's devices: what a desktop, a proxy or a driver has
 * set for them is more than could be listed. Any other one must do with `childEnvironment`: where there
 * is a display, git would ask for a password on it.
 */
export function environmentWithoutSecrets(own: Env = process.env): Env {
  return Object.fromEntries(Object.entries(own).filter(([name]) => !WITHHELD.test(name)));
}
