/**
 * While a run works in a worktree of the engineer's repository, the worktree belongs to a separate
 * repository, which borrows the engineer's commits. Commands may do anything to that one, but can't
 * write to the engineer's. At the end, git fetches the new commits from it, and nothing else.
 */
import { createHash } from 'node:crypto';
import { constants, createReadStream } from 'node:fs';
import {
  appendFile,
  copyFile,
  cp,
  mkdir,
  readdir,
  readFile,
  realpath,
  rm,
  stat,
  writeFile,
} from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { pipeline } from 'node:stream/promises';

import { errorText } from '../../../shared/errors.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { replaceFile } from '../../../shared/settingsFile.ts';
import { shellWord } from '../../../shared/shellWord.ts';
import { runSafeGit } from '../safeGit.ts';

/**
 * Inside git's own folder for the worktree: it is removed with the worktree, and settings for that
 * place apply.
 */
const RUN_REPOSITORY = join('kelvo', 'git');

export interface GitFolders {
  /** What the run may change. Undefined if there is no repository. */
  readonly gitCommonDir: string | undefined;
  /** The engineer's repository, from which it borrows. */
  readonly borrowed?: string;
}

/** Gives the worktree a separate repository. Rejects if the engineer's can't be written. */
export async function createRunRepository(root: string): Promise<GitFolders> {
  // There may be one left from a program that was killed.
  await closeRunRepository(root).catch((error: unknown) =>
    console.error('[coding-agent] earlier commits stay with the session:', errorText(error)),
  );
  const [gitDir, common] = await Promise.all([
    gitPath(root, '--git-dir'),
    gitPath(root, '--git-common-dir'),
  ]);
  if (gitDir === undefined || common === undefined) return { gitCommonDir: undefined };
  if (gitDir.endsWith(`/${RUN_REPOSITORY}`)) {
    return { gitCommonDir: gitDir, borrowed: await commonFolder(worktreeGitDir(gitDir)) };
  }
  if (gitDir === common) return { gitCommonDir: common };

  const folder = join(gitDir, RUN_REPOSITORY);
  await rm(dirname(folder), { recursive: true, force: true });
  await mkdir(join(folder, 'objects', 'info'), { recursive: true, mode: 0o700 });
  await copyState(common, folder, ['info', 'shallow']);
  await copyState(
    gitDir,
    folder,
    (await readdir(gitDir)).filter((name) => !NOT_STATE.test(name)),
  );
  const [refs, head, extensions] = await Promise.all([
    runSafeGit(root, ['for-each-ref', '--format=%(objectname) %(refname)']),
    runSafeGit(root, ['rev-parse', 'HEAD']).catch(() => ''),
    runSafeGit(root, [
      'config',
      '--file',
      join(common, 'config'),
      '--get-regexp',
      EXTENSIONS,
    ]).catch(() => ''),
  ]);
  // All checkouts share one stash, so `git stash pop` would take the engineer's.
  const borrowedRefs = refs.replace(/^.* refs\/stash\n/m, '');
  await mkdir(join(folder, 'refs'));
  await Promise.all([
    writeFile(join(folder, 'objects', 'info', 'alternates'), `${join(common, 'objects')}\n`),
    writeFile(join(folder, 'packed-refs'), borrowedRefs),
    // Points to the folder itself. Without this file, a command could create it and lead git to its own
    // settings.
    writeFile(join(folder, 'commondir'), '.\n'),
    writeFile(join(folder, '..', 'refs'), borrowedRefs),
    writeFile(join(folder, '..', 'head'), head),
    copyFile(join(root, '.git'), join(folder, '..', 'pointer')),
    writeFile(
      join(folder, 'config'),
      [
        '[core]',
        'repositoryformatversion = 1',
        'bare = false',
        `hooksPath = ${quoted(join(common, 'hooks'))}`,
        '[extensions]',
        ...extensions.split('\n').map((line) => line.replace(/^extensions\.(\S+) /, '$1 = ')),
        '[include]',
        `path = ${quoted(join(common, 'config'))}`,
        `path = ${quoted(join(gitDir, 'config.worktree'))}`,
      ].join('\n'),
    ),
  ]);
  await replaceFile(join(root, '.git'), `gitdir: ${folder}\n`, 0o644);
  return { gitCommonDir: folder, borrowed: common };
}

/** Files that aren't part of a checkout's state, or that are created again. */
const NOT_STATE =
  /^(commondir|config\.worktree|gitdir|hooks|kelvo|locked|modules|objects|refs)$|\.lock$/;

/** How objects are named and found. The other extensions say how branches and settings are stored. */
const EXTENSIONS = '^extensions\\.(objectformat|partialclone)$';

const quoted = (path: string) => `"${path.replace(/["\\]/g, String.raw`\$&`)}"`;

const worktreeGitDir = (runRepository: string) => resolve(runRepository, '..', '..');

async function copyState(from: string, to: string, names: readonly string[]): Promise<void> {
  for (const name of names) {
    await cp(join(from, name), join(to, name), { recursive: true }).catch((error) => {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    });
  }
}

/** A command can make git wait at a pipe forever. */
const GIT_MS = 15 * 60_000;

/**
 * Overrides everything that the engineer's settings add. In a submodule, git would obey the settings
 * that a command has made there.
 */
const FETCH = [
  '-c',
  'protocol.file.allow=always',
  'fetch',
  '-q',
  '--no-recurse-submodules',
  '--no-tags',
  '--no-prune',
  '--no-prune-tags',
  '--no-write-fetch-head',
  '--update-head-ok',
];

/**
 * A merge or rebase that waits for its next step has to continue in the repository in which it began.
 */
const MIDWAY = ['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD', 'rebase-merge', 'rebase-apply'];

/**
 * Puts the session's commits into the engineer's repository, and gives the worktree back to it. If they
 * can't be put there, rejects and leaves everything where it is. `isLast` means that no run will
 * continue the work.
 */
export async function closeRunRepository(root: string, isLast = false): Promise<void> {
  const folder = await runRepositoryOf(root);
  if (folder === undefined) return;
  // A command may have removed permissions.
  await runProgram('chmod', ['-R', 'u+rwX', folder], { timeoutMs: GIT_MS });
  const { head, name } = await fetchCommits(root, folder);
  const gitDir = worktreeGitDir(folder);
  // Without a head, nothing was ever committed, or a command has broken the repository.
  if (head) {
    const isMidway = (await readdir(folder)).some((state) => MIDWAY.includes(state));
    if (isMidway && !isLast) return;
    const git = gitOf(root, gitDir);
    // Nothing else is writing now, so these are left from a program that was killed.
    const left = ['HEAD.lock', 'index.lock'].map((lock) => join(gitDir, lock));
    await Promise.all(left.map((path) => rm(path, { force: true })));
    if (name === undefined) await git('update-ref', '--no-deref', 'HEAD', head);
    else await git('symbolic-ref', 'HEAD', name);
    if (head !== (await readFile(join(folder, '..', 'head'), 'utf8')).trim()) {
      await git('reset', '-q');
      const states = MIDWAY.map((state) => join(gitDir, state));
      await Promise.all(states.map((path) => rm(path, { recursive: true, force: true })));
    }
  }
  await replaceFile(join(root, '.git'), await readFile(join(folder, '..', 'pointer')), 0o644);
  await rm(dirname(folder), { recursive: true, force: true });
}

/**
 * Returns a function to call after each command. It lets the engineer see the run's commits while the
 * run is still working, or waiting for an answer. Commits that can't be fetched now are fetched at the
 * end.
 */
export function createCommitSharer(root: string): () => Promise<void> {
  let last: number | undefined;
  return async () => {
    const folder = await runRepositoryOf(root);
    if (folder === undefined) return;
    const log = await stat(join(folder, 'logs', 'HEAD')).catch(() => undefined);
    if (log?.mtimeMs === last) return;
    last = log?.mtimeMs;
    await fetchCommits(root, folder).catch(() => undefined);
  };
}

async function runRepositoryOf(root: string): Promise<string | undefined> {
  const pointer = await readFile(join(root, '.git'), 'utf8').catch(() => '');
  const folder = /^gitdir: (.+)\n$/s.exec(pointer)?.[1];
  return folder?.endsWith(`/${RUN_REPOSITORY}`) ? folder : undefined;
}

const gitOf =
  (root: string, gitDir: string) =>
  (...args: string[]) =>
    runSafeGit(root, ['--git-dir', gitDir, '--work-tree', root, ...args], { timeoutMs: GIT_MS });

/**
 * Fetches the run's commits. Returns the commit that is checked out, and its branch's name in the
 * engineer's repository.
 */
async function fetchCommits(
  root: string,
  folder: string,
): Promise<{ head: string; name: string | undefined }> {
  const gitDir = worktreeGitDir(folder);
  const ask = async (...args: string[]) =>
    (await gitOf(root, folder)(...args).catch(() => '')).trim();
  const [refs, branch, head] = await Promise.all([
    ask('for-each-ref', '--format=%(objectname) %(refname)', 'refs/heads', 'refs/stash'),
    ask('symbolic-ref', '-q', 'HEAD'),
    ask('rev-parse', '-q', '--verify', 'HEAD^{commit}'),
  ]);
  const before = new Set((await readFile(join(folder, '..', 'refs'), 'utf8')).split('\n'));
  const nameOf = runBranchName(`refs/heads/kelvo/${basename(root)}`);
  const changed = refs
    .split('\n')
    .filter((line) => line && !before.has(line))
    .map((line) => ({ commit: line.split(' ', 1)[0] ?? '', from: line.replace(/^\S+ /, '') }));
  const names = new Map(changed.map(({ from }) => [from, nameOf(from)]));
  if (head) {
    const common = await commonFolder(gitDir);
    await keepLargeFiles(folder, common);
    const commits = changed.map(({ commit }) => commit);
    // A single branch that a command has broken would hold up all the others.
    const whole = await gitOf(root, folder)(
      'rev-list',
      '--no-walk',
      '--ignore-missing',
      ...commits,
      'HEAD',
    );
    const fetched = changed.filter(({ commit }) => whole.includes(commit));
    const branches = fetched.map(({ commit, from }) => ({ commit, name: nameOf(from) }));
    await keepOverwritten(root, folder, branches);
    const specs = fetched.map(({ from }) => `+${from}:${nameOf(from)}`);
    // A command can cut off part of the history with a file that it creates, and git would silently
    // leave that part out.
    const serve = `GIT_SHALLOW_FILE=${shellWord(join(common, 'shallow'))} git-upload-pack`;
    const engineersGit = gitOf(root, gitDir);
    await engineersGit(...FETCH, '--upload-pack', serve, folder, 'HEAD', ...specs);
    await engineersGit('rev-list', '--no-walk', head, ...fetched.map(({ commit }) => commit));
  }
  return { head, name: names.get(branch) ?? (nameOf(branch) === branch ? branch : undefined) };
}

/**
 * The run's branches replace those with the same names. The engineer may have committed to these too,
 * before the run or during it. If the new branch lacks any of those commits, they get a separate
 * branch.
 */
async function keepOverwritten(
  root: string,
  folder: string,
  branches: readonly { readonly commit: string; readonly name: string }[],
): Promise<void> {
  const engineersGit = gitOf(root, worktreeGitDir(folder));
  const fetched = join(folder, '..', 'fetched');
  const ofThisRun = await readFile(fetched, 'utf8').catch(() => '');
  const list = ['for-each-ref', '--format=%(objectname) %(refname)', 'refs/heads/kelvo'];
  const there = (await engineersGit(...list)).split('\n');
  for (const { commit, name } of branches) {
    const last = there.find((line) => line.endsWith(` ${name}`))?.split(' ', 1)[0];
    if (last === undefined || ofThisRun.includes(last)) continue;
    const isLost = await gitOf(root, folder)('rev-list', '-n', '1', last, `^${commit}`);
    if (isLost) await engineersGit('update-ref', `${name}.was-${last.slice(0, 10)}`, last);
  }
  await appendFile(fetched, branches.map(({ commit }) => `${commit}\n`).join(''));
}

/**
 * What the run committed on other branches gets a name that can't be confused with the engineer's own
 * branches, or with any that they will fetch later.
 */
const runBranchName = (session: string) => (ref: string) =>
  ref === session || ref.startsWith(`${session}.`)
    ? ref
    : `${session}.${ref.replace(/^refs\/(heads\/(kelvo\/)?)?/, '').replaceAll('/', '-')}`;

/** Copies the large files, which git itself stores only by name. */
async function keepLargeFiles(from: string, to: string): Promise<void> {
  const objects = join(from, 'lfs', 'objects');
  // The folder is missing, or it is a link that could lead anywhere.
  if ((await realpath(objects).catch(() => '')) !== objects) return;
  const files = await readdir(objects, { recursive: true, withFileTypes: true });
  for (const file of files) {
    const path = join(file.parentPath, file.name);
    if (!file.isFile() || !/^[0-9a-f]{64}$/.test(file.name)) continue;
    const hash = createHash('sha256');
    await pipeline(createReadStream(path), hash);
    if (hash.digest('hex') !== file.name) continue;
    const folder = join(to, 'lfs', 'objects', file.name.slice(0, 2), file.name.slice(2, 4));
    await mkdir(folder, { recursive: true });
    await copyFile(path, join(folder, file.name), constants.COPYFILE_EXCL).catch((error) => {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    });
  }
}

const commonFolder = async (gitDir: string) =>
  resolve(gitDir, (await readFile(join(gitDir, 'commondir'), 'utf8')).trim());

/** Returns undefined if the folder isn't a repository. */
async function gitPath(root: string, which: string): Promise<string | undefined> {
  try {
    const args = ['rev-parse', '--path-format=absolute', which];
    return await realpath((await runSafeGit(root, args)).replace(/\n$/, ''));
  } catch {
    return undefined;
  }
}
