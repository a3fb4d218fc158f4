/** The repository of a run's copy, and what it gets of the engineer's. */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';

import type { Worktree } from '../checkout/checkout.ts';
import { isOn, valueOf } from '../git/foundSettings.ts';
import { commonFolder, gitFolder } from '../git/gitFolders.ts';
import { settingsOfRepository } from '../sandbox/gitSettings.ts';
import type { Pair } from './pair.ts';
import { CHANGE_REFS, REPOSITORY } from './scripts.ts';

/** What the copy needs to know of the engineer's repository. */
export interface Original {
  /** The folders with the objects that are the copy's alternates, the repository's own first. */
  readonly objects: readonly string[];
  /** The folder in which Git LFS keeps its files. */
  readonly largeFiles: string;
  /** Where the history ends if the repository has only a part of it, as git notes it. */
  readonly shallow: string;
  /** Which files are checked out if not all are, as git notes it. */
  readonly sparse: string;
  /** What only this repository ignores, and how it treats some files. */
  readonly exclude: string;
  readonly attributes: string;
}

export async function readOriginal({ root, run, settings }: Worktree): Promise<Original> {
  const [own, common] = await Promise.all([gitFolder(root), commonFolder(root)]);
  const objects = join(common, 'objects');
  const read = (...path: string[]) => readFile(join(...path), 'utf8').catch(() => '');
  const isSparse = isOn(settings, 'core.sparsecheckout');
  const hasAlternates = existsSync(join(objects, 'info', 'alternates'));
  const [alternates, shallow, sparse, exclude, attributes] = await Promise.all([
    hasAlternates ? run(LIST_ALTERNATES) : '',
    read(common, 'shallow'),
    isSparse ? read(own, 'info', 'sparse-checkout') : '',
    read(common, 'info', 'exclude'),
    read(common, 'info', 'attributes'),
  ]);
  const storage = valueOf(settings, 'lfs.storage') || 'lfs';
  return {
    largeFiles: resolve(
      common,
      storage.replace(/^~(?=\/)/, () => homedir()),
    ),
    objects: [objects, ...alternates.split('\n').filter(Boolean)],
    shallow,
    sparse,
    exclude,
    attributes,
  };
}

const LIST_ALTERNATES = "git count-objects -v | sed -n 's/^alternate: //p'";

/** Returns what commands have to be able to read outside the copy. */
export const alternateFolders = ({ objects, largeFiles }: Original): string[] => [
  ...objects.flatMap((folder) => [folder, `${dirname(folder)}/lfs/objects`]),
  `${largeFiles}/objects`,
];

/** Returns the repositories that these belong to. Commands may read nothing else of them. */
export const alternateRepositories = ({ objects }: Original): string[] =>
  objects.map((folder) => dirname(folder).replace(/\/\.git$/, ''));

type Pieces = Pick<Pair, 'copy' | 'worktree' | 'original'>;

/** Gives the copy the engineer's latest settings, and their objects as alternates. */
export const updateRepository = (pieces: Pieces): Promise<void> => setRepository(pieces, 'known');

/** Gives the copy a new repository with the engineer's branches, tags and stashes. Its files stay. */
export async function renewRepository(pair: Pair): Promise<void> {
  const { copy, memory } = pair;
  let refs = '';
  let stashes = '';
  for (const [name, commit] of memory.theirs) {
    if (name.startsWith('stash/')) stashes += `${name} ${commit}\n`;
    else refs += `${commit} ${name}\n`;
  }
  await setRepository(pair, 'new', refs);
  if (stashes !== '') await copy.run(CHANGE_REFS, { input: stashes });
  memory.ours = memory.theirs;
}

async function setRepository(
  { copy, worktree: { settings }, original }: Pieces,
  kind: 'known' | 'new',
  input = '',
): Promise<void> {
  const { objects, largeFiles, shallow, sparse, exclude, attributes } = original;
  const format = valueOf(settings, 'extensions.objectformat') ?? 'sha1';
  const files = [shallow, sparse, exclude, attributes];
  const args = [
    kind,
    format,
    objects[0] ?? '',
    largeFiles,
    settingsOfRepository(settings),
    ...files,
  ];
  await copy.run(REPOSITORY, { args, input });
}
