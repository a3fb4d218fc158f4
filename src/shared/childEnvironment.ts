import { delimiter, isAbsolute } from 'node:path';

import type { Env } from './env.ts';

/** What programs need to find themselves, their user's files and their language. */
const NEEDED =
  /^(PATH|HOME|USER|LOGNAME|SHELL|TMPDIR|TZ|LANG|LC_\w+|XDG_\w+|SSH_AUTH_SOCK|SYSTEMROOT|WINDIR|COMSPEC|PATHEXT|TEMP|TMP|USERPROFILE|APPDATA|LOCALAPPDATA|PROGRAMDATA|PROGRAMFILES)$/i;

/**
 * Returns an environment for programs that this one starts. Its own may contain tokens and keys, and
 * variables such as `GIT_DIR` that would mislead the other program.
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
 * Removes "." and other relative entries, including empty ones, which mean the same. Otherwise a
 * program that works in a repository would be searched for there, and anybody who can write to that
 * repository could replace it.
 */
export function absoluteSearchPath(path: string): string {
  return path
    .split(delimiter)
    .filter((folder) => isAbsolute(folder))
    .join(delimiter);
}

/** Matches the names of all keys and tokens, and of variables that are meant only for this program. */
const WITHHELD =
  /^KELVO_|^NODE_OPTIONS$|KEYS?(?:_|$)|TOKEN|SECRET|PASS(?:WORD|WD|PHRASE)|CREDENTIAL|_PAT$/i;

/**
 * Returns an environment for programs that show a window or use the machine's devices. A desktop, a
 * proxy or a driver sets more variables for them than could be listed. All others must use
 * `childEnvironment`: if there is a display, git would use it to ask for a password.
 */
export function environmentWithoutSecrets(own: Env = process.env): Env {
  return Object.fromEntries(Object.entries(own).filter(([name]) => !WITHHELD.test(name)));
}
