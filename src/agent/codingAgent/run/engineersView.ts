/**
 * The agent works in a copy of the engineer's worktree, and the engineer mustn't notice: whatever reaches
 * them, the phone or the disk names the worktree, and contains no login. The agent itself reads
 * everything as it is.
 */
import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';

import { escapePattern } from '../../../shared/text.ts';
import { copyFolder } from '../sandbox/runFolders.ts';

interface EngineersView {
  /** Returns the same value with every text in it as the engineer has to see it. */
  forEngineer<Value>(value: Value): Value;
  /** Returns a text of the engineer's with the copy's path in place of the worktree's. */
  forAgent(text: string): string;
}

/** In an address or in JSON, a slash may be written in another way. */
const SLASH = String.raw`(\\*/|%2[Ff])`;

/** Not the beginning of another name. */
const END = String.raw`(?![\w-]|\.\w)`;

/**
 * The password in an address, also in a text that was shortened there. Ordinary text has a quote, a
 * bracket or a slash before the next `@`.
 */
const PASSWORD = /(:\\?\/\\?\/[\w.~%+!$*-]{0,200}:)([^\s/?#@"'`<>{}[\]|\\^]{1,500})(?=@|…$)/gm;
/** In a command, another one begins here, and it mustn't look like a part of the password. */
const WITHIN_COMMAND = /[^;&()]+/g;
/** Many services take a token in place of a name. Few names are that long, and hosts have a dot. */
const TOKEN = /(:\\?\/\\?\/)[\w~%+=-]{20,500}(?=@|…$)/gm;

export function engineersView(worktree: string): EngineersView {
  const place = withoutLinks(worktree);
  const home = withoutLinks(homedir());
  const copy = copyFolder(home, place);
  const { from, to } = difference(copy, place);
  const inCopy = new RegExp(`${from.map(escapePattern).join(SLASH)}(?=${SLASH}|${END})`, 'g');
  const ownForms = [worktree, place, place.replace(`${home}/`, '~/')].map(escapePattern);
  const inWorktree = new RegExp(`(?:${ownForms.join('|')})${END}`, 'g');

  const textForEngineer = (text: string): string =>
    text
      .replaceAll(copy, () => worktree)
      .replace(inCopy, (_, slash: string | undefined) => to.join(slash ?? '/'))
      .replace(
        PASSWORD,
        (_, before: string, password: string) =>
          before + password.replaceAll(WITHIN_COMMAND, '***'),
      )
      .replace(TOKEN, '$1***');

  function forEngineer(value: unknown): unknown {
    if (typeof value === 'string') return textForEngineer(value);
    if (Array.isArray(value)) return value.map(forEngineer);
    if (typeof value !== 'object' || value === null) return value;
    return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, forEngineer(each)]));
  }

  return {
    forEngineer: <Value>(value: Value) => forEngineer(value) as Value,
    forAgent: (text) => text.replace(inWorktree, () => copy),
  };
}

/**
 * Returns the folders in which two paths differ. Whatever comes before them, such as `~` or a link that
 * leads to the home folder, is the same in every form of either path.
 */
function difference(copy: string, worktree: string): { from: string[]; to: string[] } {
  const [from, to] = [copy, worktree].map((path) => path.split('/')) as [string[], string[]];
  while (from.length > 1 && to.length > 1 && from[0] === to[0]) {
    from.shift();
    to.shift();
  }
  while (from.length > 1 && to.length > 1 && from.at(-1) === to.at(-1)) {
    from.pop();
    to.pop();
  }
  return { from, to };
}

function withoutLinks(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}
