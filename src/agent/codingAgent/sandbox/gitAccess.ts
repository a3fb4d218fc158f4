/**
 * The git folders that belong to a session's worktree. Commands commit there, but they can't write what git
 * obeys, because the engineer's own git works with the same folders.
 */
import { existsSync } from 'node:fs';
import { mkdir, opendir, readdir, readFile, realpath, writeFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';

import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { type FoundSetting, isOfRepository, valueOf } from '../git/foundSettings.ts';
import { gitFolder, sharedWith } from '../git/gitFolders.ts';
import { worktreesOf } from '../git/worktrees.ts';
import { COMMANDS_MARK } from './commandsMark.ts';

/** What commands may write and read of the git folders that belong to a worktree. */
export interface GitAccess {
  /** The worktree's `.git`: a file, or the git folder of a new project. */
  readonly entry: string;
  readonly readable: readonly string[];
  /** The repository's other checkouts. They are hidden. */
  readonly checkouts: readonly string[];
  /** What can't be read although it is in a readable folder. */
  readonly secrets: readonly string[];
  /** The folders to which git writes commits. None of them can be moved. */
  readonly folders: readonly string[];
  /** The only files that it writes elsewhere. */
  readonly files: readonly string[];
  /** What is read-only inside the folders. */
  readonly obeyed: readonly string[];
}

const FILES = [
  'gc.pid',
  'gc.pid.lock',
  'packed-refs',
  'packed-refs.lock',
  'packed-refs.new',
  'shallow',
  'shallow.lock',
];
/** What git obeys in any repository. */
const OBEYED = ['config', 'hooks', 'info'];
/**
 * Where git-crypt and git-annex store keys, and where git copies files of the engineer's after a conflict, also
 * decrypted ones. A command can name any file for that.
 */
const SECRETS = ['git-crypt', 'annex/creds', 'rr-cache'];
/** With `commit -v`, it shows what is in encrypted files. */
const MESSAGE = 'COMMIT_EDITMSG';

/**
 * Rejects with a message for the engineer if there is no repository, or if its folders can't be protected.
 * `worktree` contains no links. Creates what has to exist to be protected.
 */
export async function gitAccess(
  worktree: string,
  settings: readonly FoundSetting[],
): Promise<GitAccess> {
  const own = await gitFolder(worktree);
  const common = await sharedWith(own);
  // A new project has only this checkout. Commands write most of its git folder, so nothing there is opened.
  const isNew = own === common;
  const place = isNew ? madeInPlace : made;
  const objects = await place(join(common, 'objects'));
  const info = await place(join(objects, 'info'));
  const [theirs, clones] = await Promise.all([
    isNew ? [] : repositoriesIn(join(common, 'modules')),
    repositoriesIn(join(own, 'modules')),
  ]);
  const hasReftable = valueOf(settings, 'extensions.refstorage') === 'reftable';
  const largeFiles = resolve(common, valueOf(settings, 'lfs.storage') ?? 'lfs');
  const folders = [
    own,
    objects,
    info,
    // A command can leave a file with that name.
    await place(join(common, hasReftable ? 'reftable' : 'refs')),
    await place(join(common, 'logs')),
    ...(isWithin(common, largeFiles) ? [await place(largeFiles)] : await realPlaces([largeFiles])),
    // The session's submodules use the same ones as the engineer's.
    ...(await realPlaces(theirs.map((each) => join(each, 'lfs')))),
  ];
  const inClones = clones.flatMap((each) => OBEYED.map((name) => join(each, name)));
  const obeyed = [
    await madeFile(join(info, 'alternates')),
    await madeFile(join(own, 'config.worktree')),
    await madeFile(join(own, COMMANDS_MARK)),
    // Git takes the settings from where it leads.
    await madeFile(join(own, 'commondir'), './\n'),
    ...(isNew
      ? await Promise.all(['hooks', 'info', 'worktrees'].map((name) => place(join(own, name))))
      : []),
    join(own, isNew ? 'config' : 'gitdir'),
    ...(await realPlaces(inClones)).filter((path) => inClones.includes(path)),
  ];
  const included = settings.filter(isOfRepository).map(({ file }) => resolve(worktree, file));
  const borrowed = [...(isNew ? [] : await alternatesOf(objects)), ...(await places(included))];
  const secretsIn = (folder: string) =>
    [...SECRETS, ...(isWithin(own, folder) ? [] : [MESSAGE])].map((name) => join(folder, name));
  const records = await readdir(join(common, 'worktrees')).catch(() => []);
  const all = [
    own,
    ...theirs,
    ...clones,
    ...records.map((name) => join(common, 'worktrees', name)),
  ];
  const secrets = await realPlaces(all.flatMap(secretsIn));
  // Some may only be there later in the run.
  for (const path of secretsIn(common)) secrets.push(await realpath(path).catch(() => path));
  return {
    entry: join(worktree, '.git'),
    readable: [common, ...[...folders, ...borrowed].filter((path) => !isWithin(common, path))],
    checkouts: isNew ? [] : await otherCheckouts(worktree, common, settings),
    secrets,
    folders: [...new Set(folders)],
    files: isNew ? [] : FILES.map((name) => join(common, name)),
    obeyed,
  };
}

/** Creates a folder if it isn't there, and returns where it really is. */
async function made(path: string): Promise<string> {
  await mkdir(path, { recursive: true });
  return await realpath(path);
}

/** The same where commands write. A link of theirs could lead anywhere. */
async function madeInPlace(path: string): Promise<string> {
  if ((await made(path)) !== path) {
    throw new Error(`The agent can't work while ${path} is a link. Replace it by a folder first.`);
  }
  return path;
}

async function madeFile(path: string, content = ''): Promise<string> {
  await writeFile(path, content, { flag: 'wx' }).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST') throw error;
  });
  return path;
}

/** A command can create any number, and listing them would hold up this program. */
const MAX_FOLDERS = 5_000;

/** Returns the repositories of submodules, whose names may contain slashes, and of those inside them. */
async function repositoriesIn(folder: string): Promise<string[]> {
  const found: string[] = [];
  const folders = [folder];
  // Grows while it is read.
  for (const each of folders) {
    for await (const entry of await opendir(each).catch(() => [])) {
      if (!entry.isDirectory()) continue;
      if (folders.length > MAX_FOLDERS) {
        throw new Error(`The agent can't work while there are so many folders in ${folder}.`);
      }
      const path = join(each, entry.name);
      const isRepository = existsSync(join(path, 'HEAD'));
      if (isRepository) found.push(path);
      folders.push(isRepository ? join(path, 'modules') : path);
    }
  }
  return found;
}

/** Returns the folders from which this one borrows objects, which may themselves borrow some. */
async function alternatesOf(objects: string): Promise<string[]> {
  const found = new Set([objects]);
  for (const folder of found) {
    const text = await readFile(join(folder, 'info', 'alternates'), 'utf8').catch(() => '');
    const paths = text.split('\n').filter((line) => line && !line.startsWith('#'));
    for (const path of await places(paths.map((line) => resolve(folder, line)))) found.add(path);
  }
  return [...found];
}

/** Returns where those paths lead that exist. */
const realPlaces = async (paths: readonly string[]): Promise<string[]> =>
  (await Promise.all(paths.map((path) => realpath(path).catch(() => [])))).flat();

/** Returns the same with the paths themselves, which have to be open too if they are links. */
const places = async (paths: readonly string[]): Promise<string[]> => [
  ...new Set([...paths.filter((path) => existsSync(path)), ...(await realPlaces(paths))]),
];

async function otherCheckouts(
  worktree: string,
  common: string,
  settings: readonly FoundSetting[],
): Promise<string[]> {
  // Says where the main checkout is if the git folder isn't in it.
  const main = valueOf(settings, 'core.worktree');
  const checkouts = [
    ...Array.from((await worktreesOf(common)).values(), (entry) => dirname(entry)),
    ...(main === undefined ? [] : [resolve(common, main)]),
    ...(basename(common) === '.git' ? [dirname(common)] : []),
  ];
  return (await realPlaces(checkouts)).filter((path) => path !== worktree);
}
