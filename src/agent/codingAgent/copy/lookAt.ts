import { lstat } from 'node:fs/promises';

import type { ScriptOptions } from '../sandbox/openShell.ts';
import type { Checkout } from './checkout.ts';
import { withoutFilters } from './leftOut.ts';
import { pathIn, plainPath, QUOTED } from './quotedPath.ts';

/** What git says about a checkout, without reading the files that have changed. */
export interface Look {
  /** What git has printed, which contains all that follows. */
  readonly text: string;
  /** The branch that is checked out. Empty if there is none. */
  readonly branch: string;
  /** The last commit. Undefined before the first. */
  readonly head: string | undefined;
  /** The files that aren't as in git's index. */
  readonly changed: readonly string[];
  /** Those of them that are gone. */
  readonly gone: readonly string[];
  /** Repositories that somebody has created inside. */
  readonly nested: readonly string[];
  /** Whether everything is committed. */
  readonly isClean: boolean;
  /** What is being merged, and the files with conflicts, as git lists them. */
  readonly unfinished: string;
}

/** What git calls the other side of a merge that isn't finished. */
export const OTHERS = ['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD'];

/** Nobody resolves that many conflicts by hand. */
const MAX_CONFLICT_CHARS = 1_000_000;

/** This also brings the index up to date. Otherwise, git would store all files again that are as old. */
const LOOK = `
for name in ${OTHERS.join(' ')}; do
  [ ! -f "$dir/$name" ] || echo "# $name $(git rev-parse -q --verify "$name^{commit}")"
done
exec git -c ${QUOTED} status --porcelain=v2 --branch --no-ahead-behind --untracked-files=all --no-renames \\
  --ignore-submodules=dirty
`;

/** The options may name another index. */
export async function lookAt(
  { run, filters, isCopy }: Checkout,
  options: Pick<ScriptOptions, 'env' | 'timeoutMs'> = {},
): Promise<Look> {
  const text = await run(LOOK, options).catch(async (error: unknown) => {
    if (!isCopy || filters.length === 0) throw error;
    // One of them may not work there.
    return await run(LOOK, { ...options, env: { ...options.env, ...withoutFilters(filters) } });
  });
  const changed: string[] = [];
  const gone: string[] = [];
  const nested: string[] = [];
  const others: string[] = [];
  const conflicts: string[] = [];
  const about = new Map<string, string>();
  let isClean = true;
  for (const line of text.split('\n')) {
    const kind = line[0];
    const rest = line.slice(2);
    if (kind === '#') {
      const [, name = '', value = ''] = /^(\S+) ([^]*)$/.exec(rest) ?? [];
      about.set(name, value);
      if (OTHERS.includes(name)) others.push(rest);
    } else if (kind === '?') {
      const isNested = rest.endsWith('/') || rest.endsWith('/"');
      (isNested ? nested : changed).push(rest);
      isClean &&= isNested;
    } else if (kind === '1') {
      isClean = false;
      const [, inFiles, path = ''] = /^.(.)(?: \S+){6} ([^]+)$/.exec(rest) ?? [];
      if (inFiles !== '.') changed.push(path);
      if (inFiles === 'D') gone.push(path);
    } else if (kind === 'u') {
      isClean = false;
      const [, modes = '', hashes = '', path = ''] =
        /^\S+ \S+ ((?:\S+ ){4})((?:\S+ ){3})([^]+)$/.exec(rest) ?? [];
      changed.push(path);
      if (/ 0+ $/.test(modes)) gone.push(path);
      conflicts.push(...stagesOf(path, modes.split(' '), hashes.split(' ')));
    }
  }
  const head = about.get('branch.oid') ?? '';
  const branch = about.get('branch.head') ?? '';
  return {
    text,
    branch: branch === '(detached)' ? '' : branch,
    head: /^[0-9a-f]{40,}$/.test(head) ? head : undefined,
    changed,
    gone,
    nested,
    isClean: isClean && others.length === 0,
    unfinished: [...others, conflicts.join('\n').slice(0, MAX_CONFLICT_CHARS)]
      .filter(Boolean)
      .join('\n'),
  };
}

/** Returns the versions of a file with conflicts: the common one, ours and theirs. */
const stagesOf = (path: string, modes: readonly string[], hashes: readonly string[]): string[] =>
  [0, 1, 2].flatMap((at) =>
    Number(modes[at]) === 0 ? [] : [`${modes[at]} ${hashes[at]} ${at + 1}\t${path}`],
  );

/** Returns a text that changes whenever the engineer commits, or changes a file. */
export async function traceOf({ text, changed }: Look, root: string): Promise<string> {
  const times = await Promise.all(
    changed.map(async (path) => {
      const place = pathIn(root, plainPath(path));
      const found = await lstat(place, { bigint: true }).catch(() => undefined);
      return found && [found.ino, found.size, found.ctimeNs].join(' ');
    }),
  );
  return [text, ...times].join('\n');
}
