/** What a run's copy gets of the engineer's repository. */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';

import type { Worktree } from '../checkout/checkout.ts';
import { isOn, valueOf } from '../git/foundSettings.ts';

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

export async function readOriginal({ run, dir, common, settings }: Worktree): Promise<Original> {
  const objects = join(common, 'objects');
  const read = (...path: string[]) => readFile(join(...path), 'utf8').catch(() => '');
  const isSparse = isOn(settings, 'core.sparsecheckout');
  const hasAlternates = existsSync(join(objects, 'info', 'alternates'));
  const [alternates, shallow, sparse, exclude, attributes] = await Promise.all([
    hasAlternates ? run(LIST_ALTERNATES) : '',
    read(common, 'shallow'),
    isSparse ? read(dir, 'info', 'sparse-checkout') : '',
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
