/** The repository of a run's copy, and what it gets of the engineer's. */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';

import { filtersForCommands, filtersIn } from '../git/filters.ts';
import { type FoundSetting, isOfRepository, isOn, valueOf } from '../git/foundSettings.ts';
import { commonFolder, gitFolder } from '../git/gitFolders.ts';
import { type GitSetting, settingText } from '../git/gitSetting.ts';
import { PUSH_BREAKERS } from '../sandbox/commandVariables.ts';
import { isSecret } from '../sandbox/gitSettings.ts';
import type { Worktree } from './checkout.ts';
import type { Pair } from './pair.ts';
import { CHANGE_REFS, REPOSITORY } from './scripts.ts';

/** What the copy needs to know of the engineer's repository. */
export interface Original {
  /** The folders with the objects that the copy borrows, the repository's own first. */
  readonly objects: readonly string[];
  /** The folder in which the program for large files keeps them. */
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
  const borrows = existsSync(join(objects, 'info', 'alternates'));
  const [alternates, shallow, sparse, exclude, attributes] = await Promise.all([
    borrows ? run(LIST_ALTERNATES) : '',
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
export const lentFolders = ({ objects, largeFiles }: Original): string[] => [
  ...objects.flatMap((folder) => [folder, `${dirname(folder)}/lfs/objects`]),
  `${largeFiles}/objects`,
];

/** Returns the repositories that these belong to. Commands may read nothing else of them. */
export const lenders = ({ objects }: Original): string[] =>
  objects.map((folder) => dirname(folder).replace(/\/\.git$/, ''));

type Pieces = Pick<Pair, 'copy' | 'worktree' | 'original'>;

/** Gives the copy the engineer's latest settings, and lets it borrow their commits. */
export const lendRepository = (pieces: Pieces): Promise<void> => setRepository(pieces, 'known');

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
  const args = [kind, format, objects[0] ?? '', largeFiles, settingsForCopy(settings), ...files];
  await copy.run(REPOSITORY, { args, input });
}

/** What commits, files and fetches depend on. The rest is about the engineer's own checkout. */
const USED =
  /^(?:blame|branch|commit|core|diff|fetch|filter|i18n|lfs|mailmap|merge|pull|rebase|remote|submodule|user)\./;
const OF_THE_CHECKOUT =
  /^(?:lfs\.storage|core\.(?:bare|editor|fsmonitor|repositoryformatversion|splitindex|sshcommand|untrackedcache|worktree))$/;
/** The login in an address. */
const LOGIN = /(?<=:\/\/)[^/\s]*@/g;

/** Returns the repository's own settings for the copy, without logins. */
function settingsForCopy(all: readonly FoundSetting[]): string {
  const own = all
    .filter(
      (each) => isOfRepository(each) && USED.test(each.key) && !OF_THE_CHECKOUT.test(each.key),
    )
    .map(({ key, value }) => ({
      key: key.replaceAll(LOGIN, ''),
      value: value?.replaceAll(LOGIN, ''),
    }));
  // Without its key, a filter leaves files as they are stored.
  const withoutKeys = all.map((each) => (isSecret(each) ? { ...each, value: 'false' } : each));
  const settings: GitSetting[] = [
    ...own.filter((setting) => !isSecret(setting)),
    ...filtersForCommands(filtersIn(withoutKeys)),
    // Most of what is stored there is read once, and then goes into a pack.
    { key: 'core.loosecompression', value: '0' },
    ...Object.entries(PUSH_BREAKERS).map(([name, value]) => ({ key: `push.${name}`, value })),
  ];
  return settings.map(settingText).join('');
}
