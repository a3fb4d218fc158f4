import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';

import { refsVersion } from '../git/refs.ts';
import type { Checkout, Worktree } from './checkout.ts';
import { LOOK } from './scripts.ts';

/** The commits of all branches and tags, and each stash under a name like `stash/COMMIT`. */
export type Refs = ReadonlyMap<string, string>;

/** What git says about a checkout, without reading the files that have changed. */
export interface Look {
  /** The last commit. Empty if there is none. */
  readonly head: string;
  /** The branch that is checked out, like `refs/heads/main`. Empty if there is none. */
  readonly branch: string;
  readonly refs: Refs;
  /** The branches that are checked out somewhere, and where. */
  readonly checkedOut: ReadonlyMap<string, string>;
  /** The files that aren't as in Kelvo's own index. */
  readonly changed: readonly string[];
  /** Those of them that are gone. */
  readonly gone: readonly string[];
  /** Files that git ignores, if the options ask for them. Folders, such as installed packages, don't count. */
  readonly ignored: readonly string[];
  /** Repositories that somebody has created inside. */
  readonly nested: readonly string[];
}

/** This also brings Kelvo's index up to date. Otherwise, git would store all files again that are as old. */
export const lookAt = async (
  { run }: Checkout,
  env: Readonly<Record<string, string>> = {},
): Promise<Look> => readLook(await run(LOOK, { env }));

export interface WorktreeLook extends Look {
  /** Changes whenever git writes its index, or checks out another branch. */
  readonly index: string;
  /** Changes whenever any branch does. Undefined if only git can tell. */
  readonly refsVersion: string | undefined;
}

/** With an earlier look, git only has to list branches if one has changed since. */
export async function lookAtWorktree(
  worktree: Worktree,
  earlier?: WorktreeLook,
): Promise<WorktreeLook> {
  const index = indexVersion(worktree);
  const version = refsVersion(worktree.common);
  const isKnown = version !== undefined && version === earlier?.refsVersion;
  const env = { ONLY_FILES: isKnown ? 'yes' : '' };
  const look = readLook(await worktree.run(LOOK, { args: ['--ignored=matching'], env }));
  const { head, branch, refs, checkedOut } = isKnown ? earlier : look;
  return { ...look, head, branch, refs, checkedOut, index, refsVersion: version };
}

/** Returns whether the engineer has changed, staged or committed nothing in between. */
export const isSameLook = (one: WorktreeLook, other: WorktreeLook): boolean =>
  isDeepStrictEqual(one, { ...other, refsVersion: one.refsVersion });

/** Doesn't wait for anything, so that git starts before the next command's sandbox, and runs beside it. */
export function indexVersion({ dir }: Worktree): string {
  const found = statSync(join(dir, 'index'), { bigint: true, throwIfNoEntry: false });
  const head = readFileSync(join(dir, 'HEAD'), 'utf8');
  return [found?.ino, found?.size, found?.mtimeNs, head].join(' ');
}

function readLook(text: string): Look {
  const end = text.indexOf('\n\n') + 1;
  const [, head = '', branch = ''] = /^\*([0-9a-f]*) (\S*)/m.exec(text.slice(0, end)) ?? [];
  const refs = Array.from(
    text.slice(0, end).matchAll(/^[ *]([0-9a-f]{40,64}) (\S+) (.*)$/gm),
    (found) => {
      const [, commit = '', name = '', folder = ''] = found;
      return { commit, name, folder };
    },
  );
  const files = text
    .slice(end + 1)
    .split('\n')
    .map((line) => ({ kind: line[1] ?? ' ', path: line.slice(3) }))
    .filter(({ kind }) => kind !== ' ');
  const paths = (isWanted: (file: (typeof files)[number]) => boolean) =>
    files.filter(isWanted).map(({ path }) => path);
  return {
    head,
    branch,
    refs: new Map(
      refs.filter(({ name }) => name !== 'refs/stash').map(({ name, commit }) => [name, commit]),
    ),
    checkedOut: new Map(refs.flatMap(({ name, folder }) => (folder ? [[name, folder]] : []))),
    changed: paths(({ kind, path }) => kind !== '!' && !isFolder(path)),
    gone: paths(({ kind }) => kind === 'D'),
    ignored: paths(({ kind, path }) => kind === '!' && !isFolder(path)),
    nested: paths(({ kind, path }) => kind !== '!' && isFolder(path)),
  };
}

/** Returns whether git has listed a folder, and not a file. */
const isFolder = (path: string): boolean => /\/"?$/.test(path);
