import { lstat, readdir } from 'node:fs/promises';

import type { Checkout } from './checkout.ts';

/** Bytes as characters, because a path can consist of any. */
const BYTES = 'latin1';

/**
 * Returns the branch that is checked out in the engineer's worktree, and a text that changes whenever
 * they commit, or change a file. Takes a fraction of the time that reading the state takes.
 */
export async function lookAt(
  worktree: Checkout,
  root: string,
): Promise<{ branch: string; all: string }> {
  const status = await outputOf(worktree, STATUS);
  const fields = status.split('\0');
  const [, branch = ''] = /(?:^|\0)# branch\.head ([^\0]*)/.exec(status) ?? [];
  const paths = fields.flatMap(
    (field) => /^(?:1(?: \S+){7}|u(?: \S+){9}|\?) ([^]+)$/.exec(field)?.[1] ?? [],
  );
  const times = await Promise.all(
    paths.map(async (path) => {
      const found = await lstat(pathIn(root, path), { bigint: true }).catch(() => undefined);
      return found && [found.ino, found.size, found.ctimeNs].join(' ');
    }),
  );
  return {
    branch: branch === '(detached)' ? '' : Buffer.from(branch, BYTES).toString(),
    all: [status, ...times].join('\n'),
  };
}

const STATUS =
  'git status --porcelain=v2 --branch -z --untracked-files=all --no-renames --ignore-submodules=dirty';

/**
 * Returns the first file or link of the engineer's that new files would replace, if there is one. Git
 * ignores it, so it would be lost without a word.
 */
export async function findInTheWay(
  worktree: Checkout,
  root: string,
  from: string,
  to: string,
): Promise<string | undefined> {
  const list = 'git diff-tree -r -z --no-renames --name-status "$1" "$2"';
  const fields = (await outputOf(worktree, list, [from, to])).split('\0');
  const added: string[] = [];
  const known = new Set<string>();
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const path = fields[at + 1] ?? '';
    // A file in place of a submodule is new there.
    if (fields[at] === 'A' || fields[at] === 'T') added.push(path);
    if (fields[at] !== 'A') known.add(path);
  }
  const kinds = new Map<string, 'free' | 'folder' | 'taken'>();
  const lowerCase = new Map(Array.from(known, (path) => [path.toLowerCase(), path]));
  /** On most Macs, a file that is renamed only by letter case is already there under its new name. */
  const isRenamed = async (path: string): Promise<boolean> => {
    const old = lowerCase.get(path.toLowerCase());
    return old !== undefined && (await isSameFile(pathIn(root, old), pathIn(root, path)));
  };
  for (const path of added) {
    const parts = path.split('/');
    for (let length = 1; length <= parts.length; length += 1) {
      const part = parts.slice(0, length).join('/');
      const kind = kinds.get(part) ?? (await kindOf(pathIn(root, part)));
      kinds.set(part, kind);
      const isReplaced = known.has(part) || (kind === 'taken' && (await isRenamed(part)));
      if (kind === 'free' || (kind === 'taken' && isReplaced)) break;
      // What was a submodule, or becomes a file.
      const mustBeEmpty = kind === 'folder' && (isReplaced || length === parts.length);
      if (kind === 'taken' || (mustBeEmpty && (await holdsOthers(root, part, known)))) {
        return Buffer.from(part, BYTES).toString();
      }
    }
  }
  return undefined;
}

async function isSameFile(one: Buffer, other: Buffer): Promise<boolean> {
  const [a, b] = await Promise.all([one, other].map((path) => lstat(path).catch(() => undefined)));
  return a !== undefined && a.ino === b?.ino && a.dev === b.dev;
}

async function kindOf(path: Buffer): Promise<'free' | 'folder' | 'taken'> {
  const found = await lstat(path).catch(() => undefined);
  if (!found) return 'free';
  return found.isDirectory() ? 'folder' : 'taken';
}

/** Returns whether the folder contains anything besides these files. */
async function holdsOthers(
  root: string,
  folder: string,
  known: ReadonlySet<string>,
): Promise<boolean> {
  const options = { withFileTypes: true, encoding: 'buffer' } as const;
  for (const entry of await readdir(pathIn(root, folder), options)) {
    const path = `${folder}/${entry.name.toString(BYTES)}`;
    const isOther = entry.isDirectory() ? await holdsOthers(root, path, known) : !known.has(path);
    if (isOther) return true;
  }
  return false;
}

const pathIn = (root: string, path: string) =>
  Buffer.concat([Buffer.from(`${root}/`), Buffer.from(path, BYTES)]);

async function outputOf(worktree: Checkout, script: string, args: string[] = []): Promise<string> {
  const parts: Buffer[] = [];
  await worktree.run(script, { args, onStdout: (bytes) => void parts.push(bytes) });
  return Buffer.concat(parts).toString(BYTES);
}
