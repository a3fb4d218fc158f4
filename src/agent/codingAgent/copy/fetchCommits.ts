/** How a run's commits, branches and tags get into the engineer's repository. */
import { createHash } from 'node:crypto';
import { createReadStream, existsSync } from 'node:fs';
import {
  appendFile,
  copyFile,
  mkdir,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  stat,
} from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';

import { errorText } from '../../../shared/errors.ts';
import { shellWord } from '../../../shared/shellWord.ts';
import { BIG_FILE, type GitRunOptions, runSafeGit } from '../git/safeGit.ts';
import { commonFolder, worktreeGitDir } from './gitFolders.ts';

/** For repositories that are large or on a slow disk. */
const GIT_MS = 15 * 60_000;

/** Returns git for one of the two repositories to which the worktree can belong. */
export const gitOf =
  (root: string, gitDir: string, options: GitRunOptions = {}) =>
  (...args: string[]): Promise<string> =>
    runSafeGit(root, ['--git-dir', gitDir, '--work-tree', root, ...args], {
      timeoutMs: GIT_MS,
      ...options,
    });

/** The engineer's branches and tags when the run last took the worktree. */
export const refsFile = (runRepository: string) => join(runRepository, '..', 'refs');

/** The commits to which the engineer's branches have been moved for this run. */
const fetchedFile = (runRepository: string) => join(runRepository, '..', 'fetched');
const readFetched = (runRepository: string) =>
  readFile(fetchedFile(runRepository), 'utf8').catch(() => '');

/** The names of branches and tags, with their commits. */
export type Refs = ReadonlyMap<string, string>;

const LIST_REFS = ['for-each-ref', '--format=%(objectname) %(refname)'];

export const parseRefs = (list: string): Refs =>
  new Map(
    list
      .split('\n')
      .filter(Boolean)
      .map((line) => [line.slice(line.indexOf(' ') + 1), line.slice(0, line.indexOf(' '))]),
  );

export const readRefs = async (root: string, gitDir: string): Promise<Refs> =>
  parseRefs(await gitOf(root, gitDir)(...LIST_REFS));

/** All checkouts share one stash, so a run's `git stash pop` would take the engineer's. */
export async function readEngineersRefs(root: string, gitDir: string): Promise<Refs> {
  const refs = new Map(await readRefs(root, gitDir));
  refs.delete('refs/stash');
  return refs;
}

/**
 * Returns all stashes but the newest, with a name for each. Git has none for them, so they would be deleted
 * with their repository.
 */
export async function olderStashes(root: string, gitDir: string): Promise<Refs> {
  const list = ['rev-list', '-g', '--ignore-missing', 'refs/stash', '--'];
  const stashes = await gitOf(root, gitDir)(...list).catch(() => '');
  const [, ...older] = stashes.split('\n').filter(Boolean);
  return new Map(older.map((commit) => [`refs/stash-${commit.slice(0, 10)}`, commit]));
}

export interface OwnRefs {
  /** All of the run's. */
  readonly all: Refs;
  /** The branch that is checked out. Empty if there is none. */
  readonly branch: string;
  /** What is checked out. A command may have removed that commit, or named something else. */
  readonly head: string;
}

/** Returns none if a command has broken the repository. */
export async function readOwnRefs(root: string, gitDir: string): Promise<OwnRefs> {
  // Marks the branch that is checked out with a "*", and the others with a space.
  const marked = ['for-each-ref', '--format=%(HEAD)%(objectname) %(refname)'];
  const list = await gitOf(root, gitDir)(...marked).catch(() => '');
  const [, head, branch = ''] = /^\*(\S+) ([^\n]+)/m.exec(list) ?? [];
  const all = parseRefs(list.replaceAll(/^[* ]/gm, ''));
  return { all, branch, head: head ?? (await readHead(root, gitDir)) };
}

/** Returns the commit that is checked out. Empty if there is none. */
async function readHead(root: string, gitDir: string): Promise<string> {
  const verify = ['rev-parse', '-q', '--verify', 'HEAD^{commit}'];
  return (await gitOf(root, gitDir)(...verify).catch(() => '')).trim();
}

interface RunRefs extends Omit<OwnRefs, 'head'> {
  /** The engineer's, as they are now. */
  readonly theirs: Refs;
  /** Those that the run has created or moved. */
  readonly changed: Refs;
  /** The names that the run's branches have in the engineer's repository. */
  readonly names: Refs;
}

/** A command can create any number. The others are left behind. */
export const MAX_BRANCHES = 200;

export async function readRunRefs(root: string, folder: string, own?: OwnRefs): Promise<RunRefs> {
  const [{ all, branch }, theirs, before, fetched] = await Promise.all([
    own ?? readOwnRefs(root, folder),
    readEngineersRefs(root, worktreeGitDir(folder)),
    readFile(refsFile(folder), 'utf8').then(parseRefs),
    readFetched(folder),
  ]);
  const nameOf = runBranchName(`refs/heads/kelvo/${basename(root)}`);
  const isChanged = ([ref, commit]: [string, string]) => {
    if (before.get(ref) !== commit || (ref === branch && !theirs.has(ref))) return true;
    // The run has taken back what the engineer's repository already has.
    const latest = theirs.get(nameOf(ref));
    return latest !== undefined && latest !== commit && fetched.includes(latest);
  };
  const changed = new Map([...all].filter(isChanged));
  const branches = [...changed.keys()].filter((ref) => /^refs\/(heads\/|stash$)/.test(ref));
  const names = new Map<string, string>();
  for (const ref of branches.filter((each, at) => at < MAX_BRANCHES || each === branch)) {
    let name = nameOf(ref);
    while ([...names.values()].includes(name)) name += '-2';
    names.set(ref, name);
  }
  if (!names.has(branch) && nameOf(branch) === branch) names.set(branch, branch);
  return { all, branch, theirs, changed, names };
}

/**
 * What the run committed on other branches gets a name that can't be confused with the engineer's own
 * branches, or with any that they will fetch later.
 */
export const runBranchName = (session: string) => (ref: string) =>
  ref === session || ref.startsWith(`${session}.`)
    ? ref
    : `${session}.${ref.replace(/^refs\/(heads\/(kelvo\/)?)?/, '').replaceAll('/', '-')}`;

/**
 * Overrides everything that the engineer's settings add. In a submodule, git would obey the settings
 * that a command has made there.
 */
const FETCH = [
  '-c',
  'protocol.file.allow=always',
  // Older ones can't fetch a commit that has no name.
  '-c',
  'protocol.version=2',
  'fetch',
  '-q',
  '--no-recurse-submodules',
  '--no-tags',
  '--no-prune',
  '--no-prune-tags',
  '--no-write-fetch-head',
];

/** Fetches from the run's repository what these names or pairs of names say. */
export async function fetchFromRun(
  root: string,
  folder: string,
  specs: readonly string[],
): Promise<void> {
  const to = worktreeGitDir(folder);
  const common = await commonFolder(to);
  // The worktree has the branch checked out.
  await fetchSafely(root, { from: folder, to, common }, ['--update-head-ok', ...specs]);
}

interface Transfer {
  /** The repository in which commands work. */
  readonly from: string;
  /** Git's folder for the engineer's checkout, and where its repository keeps its objects. */
  readonly to: string;
  readonly common: string;
}

export async function fetchSafely(
  root: string,
  { from, to, common }: Transfer,
  specs: readonly string[],
): Promise<void> {
  // A command can cut off part of the history with a file that it creates, and git would silently leave
  // that part out.
  const serve = `GIT_SHALLOW_FILE=${shellWord(join(common, 'shallow'))} git -c core.bigFileThreshold=${BIG_FILE} upload-pack`;
  await gitOf(root, to)(...FETCH, '--upload-pack', serve, from, ...specs);
}

/**
 * Fetches the run's commits. Returns the commit that is checked out, and its branch's name in the
 * engineer's repository. Without a commit, nothing was ever committed, or a command has broken the
 * repository. `own` is what has just been read there.
 */
export async function fetchCommits(
  root: string,
  folder: string,
  own?: OwnRefs,
): Promise<{ head: string; name: string | undefined; seen: Refs }> {
  const runsGit = gitOf(root, folder);
  const refs = await readRunRefs(root, folder, own);
  const { all: seen, branch, theirs, changed, names } = refs;
  const gitDir = worktreeGitDir(folder);
  await keepLargeFiles(folder, await commonFolder(gitDir));
  const head = await readHead(root, folder);
  if (!head) return { head, name: undefined, seen };
  // One of the engineer's branches ends there, so they have it with its history.
  const isKnown = [...theirs].some(
    ([ref, commit]) => commit === head && ref.startsWith('refs/heads/'),
  );
  const branches = [...names].flatMap(([from, name]) => {
    const commit = changed.get(from);
    // What is already there may be the engineer's own, which must not count as fetched.
    const isThere = commit === theirs.get(name);
    return commit === undefined || isThere ? [] : [{ from, name, commit }];
  });
  const others = branches.map(({ commit }) => commit).filter((commit) => commit !== head);
  // A single branch that a command has broken would hold up all the others.
  const check = ['rev-list', '--no-walk', '--ignore-missing'];
  const whole = others.length > 0 ? await runsGit(...check, ...others, 'HEAD', '--') : head;
  const fetched = branches.filter(({ commit }) => whole.includes(commit));
  await keepOverwritten(root, folder, theirs, fetched);
  if (fetched.length > 0 || !isKnown) {
    const specs = fetched.map(({ from, name }) => `+${from}:${name}`);
    await fetchFromRun(root, folder, ['HEAD', ...specs]);
    const commits = fetched.map(({ commit }) => commit);
    await gitOf(root, gitDir)('rev-list', '--no-walk', head, ...commits, '--');
  }

  const tags = newTags(refs);
  if (tags.length > 0) {
    await fetchFromRun(
      root,
      folder,
      tags.map((tag) => `${tag}:${tag}`),
    ).catch((error: unknown) =>
      console.warn('[coding-agent] some tags could not be fetched:', errorText(error)),
    );
  }
  return { head, name: names.get(branch), seen };
}

export async function fetchOlderStashes(root: string, folder: string): Promise<void> {
  const nameOf = runBranchName(`refs/heads/kelvo/${basename(root)}`);
  const specs = Array.from(
    await olderStashes(root, folder),
    ([stash, commit]) => `+${commit}:${nameOf(stash)}`,
  );
  if (specs.length > 0) await fetchFromRun(root, folder, specs);
}

/**
 * Fetches the branches and tags that the engineer has created in the worktree while the commits were
 * being fetched. Nothing can keep them from doing that.
 */
export async function fetchLateRefs(root: string, folder: string, seen: Refs): Promise<void> {
  const own = await readOwnRefs(root, folder);
  const late = [...own.all].filter(
    ([ref, commit]) => /^refs\/(heads|tags)\//.test(ref) && seen.get(ref) !== commit,
  );
  if (late.length === 0) return;
  const { names } = await readRunRefs(root, folder, own);
  const specs = late
    .filter(([ref]) => names.has(ref) || ref.startsWith('refs/tags/'))
    .map(([ref]) => `${ref}:${names.get(ref) ?? ref}`);
  if (specs.length === 0) return;
  await fetchFromRun(root, folder, specs);
}

/** Git would take a tag with such a name for a commit, or for what is checked out. */
const MISLEADING = /^([0-9]*[a-f][0-9a-f]*|[A-Z_]*HEAD)$/;

/** Returns the run's tags whose names mean nothing to the engineer's git yet. */
function newTags({ theirs, changed }: RunRefs): string[] {
  return [...changed.keys()].filter((ref) => {
    const name = ref.replace(/^refs\/tags\//, '');
    const meanings = ['', 'tags/', 'heads/', 'remotes/'].map((kind) => `refs/${kind}${name}`);
    const isFree = ![...meanings, `refs/remotes/${name}/HEAD`].some((each) => theirs.has(each));
    return name !== ref && isFree && !MISLEADING.test(name);
  });
}

/**
 * The run's branches replace those with the same names. The engineer may have committed to these too,
 * before the run or during it. If the new branch lacks any of those commits, they get a separate
 * branch.
 */
async function keepOverwritten(
  root: string,
  folder: string,
  theirs: Refs,
  branches: readonly { readonly commit: string; readonly name: string }[],
): Promise<void> {
  const ofThisRun = await readFetched(folder);
  for (const { commit, name } of branches) {
    const last = theirs.get(name);
    if (last === undefined || ofThisRun.includes(last)) continue;
    const isLost = await gitOf(root, folder)('rev-list', '-n', '1', last, `^${commit}`, '--');
    if (!isLost) continue;
    const kept = `${name}.was-${last.slice(0, 10)}`;
    await gitOf(root, worktreeGitDir(folder))('update-ref', kept, last);
  }
  await appendFile(fetchedFile(folder), branches.map(({ commit }) => `${commit}\n`).join(''));
}

/** Copies the large files, which git itself stores only by name. */
export async function keepLargeFiles(from: string, to: string): Promise<void> {
  const objects = join(from, 'lfs', 'objects');
  // The folder is missing, or it is a link that could lead anywhere.
  if ((await realpath(objects).catch(() => '')) !== objects) return;
  const files = await readdir(objects, { recursive: true, withFileTypes: true });
  for (const file of files) {
    const path = join(file.parentPath, file.name);
    const folder = join(to, 'lfs', 'objects', file.name.slice(0, 2), file.name.slice(2, 4));
    const kept = join(folder, file.name);
    if (!file.isFile() || !/^[0-9a-f]{64}$/.test(file.name)) continue;
    if (existsSync(kept)) {
      // Outside the sandbox, git borrows a file by giving it a second name. A command could change it there.
      if ((await stat(path)).ino === (await stat(kept)).ino) await rm(path);
      continue;
    }
    const hash = createHash('sha256');
    await pipeline(createReadStream(path), hash);
    if (hash.digest('hex') !== file.name) continue;
    // If the program is killed here, nothing incomplete must have that name.
    const copy = join(to, 'lfs', 'tmp', file.name);
    await Promise.all([folder, dirname(copy)].map((each) => mkdir(each, { recursive: true })));
    await copyFile(path, copy);
    await rename(copy, kept);
  }
}
