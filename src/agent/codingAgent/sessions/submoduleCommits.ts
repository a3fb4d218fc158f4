/**
 * The submodules of a session's worktree end with it, so their commits go to the engineer's own repositories, on
 * branches named after the session. Commands have written theirs, so git only reads those in the sandbox, and
 * what comes out is checked like anything from a server.
 */
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { keepOnBranch } from '../git/refs.ts';
import { runSafeGit } from '../git/safeGit.ts';
import { findWorktree, repositoryOf } from '../git/worktrees.ts';
import type { CodingSessionRecord, CodingSubmodule } from '../record/codingSession.ts';
import { mayBeMadeByCommands } from '../sandbox/commandsMark.ts';
import type { InWorktree } from '../sandbox/inWorktree.ts';

const MAX_PACK_BYTES = 256 * 1024 * 1024;
const PACK_MS = 5 * 60_000;

/** Returns what the engineer has to know about commits that stay in the worktree. Never rejects. */
export async function passOnCommits(
  session: CodingSessionRecord,
  inWorktree: InWorktree,
): Promise<string[]> {
  const { repoPath, worktreePath, branch } = session;
  const notes: string[] = [];
  const own = repoPath === null ? undefined : await findWorktree(repoPath, worktreePath);
  if (repoPath === null || !own || !existsSync(join(own, 'modules'))) return notes;
  try {
    const common = await repositoryOf(repoPath);
    const submodules = await submodulesOf(session, repoPath, own);
    // For what a repository lacks, git may start a program that its settings name.
    const env = (await mayBeMadeByCommands(repoPath)) ? { GIT_ALLOW_PROTOCOL: 'none' } : {};
    const repositories = submodules.map(({ repository }) => repository);
    const found = await inWorktree(worktreePath, LIST, { args: repositories });
    for (const [at, { path, repository, original }] of submodules.entries()) {
      const tips = Array.from(
        found.matchAll(/^(\d+) ([0-9a-f]{40,64}) (.+)$/gm),
        ([, index, commit = '', name = '']) => ({ index, commit, name }),
      ).filter(({ index }) => Number(index) === at);
      const place = resolve(common, original);
      const pack = (wanted: string, known: string) =>
        packOf(inWorktree, worktreePath, [repository, wanted], known);
      await takeCommits(place, env, branch, tips, pack).catch((error: unknown) =>
        notes.push(
          `Commits in the submodule ${path} are only in the worktree. ${errorText(error)}`,
        ),
      );
    }
  } catch (error) {
    notes.push(`Commits in submodules are only in the worktree. ${errorText(error)}`);
  }
  return notes;
}

/**
 * Leads git to the submodules again if the engineer has moved their repository. `git worktree repair` leaves them
 * out, and then git fails in the whole worktree.
 */
export async function relinkSubmodules(
  { worktreePath, submodules = [] }: CodingSessionRecord,
  inWorktree: InWorktree,
): Promise<void> {
  const args = submodules.flatMap(({ path, repository }) => [path, repository]);
  if (args.length > 0) await inWorktree(worktreePath, RELINK, { args });
}

const RELINK = `
own=$(git rev-parse --absolute-git-dir) || exit
while [ "$1" ]; do
  [ ! -f "$1/.git" ] || git -C "$1" rev-parse 2> /dev/null || echo "gitdir: $own/$2" > "$1/.git"
  shift 2
done
`;

/** Returns the submodules that were there at the start, and those that the engineer has added since. */
async function submodulesOf(
  { submodules = [] }: CodingSessionRecord,
  repoPath: string,
  own: string,
): Promise<CodingSubmodule[]> {
  const list = ['config', '-z', '--name-only', '--get-regexp', String.raw`^submodule\..*\.url$`];
  const keys = (await runSafeGit(repoPath, list).catch(() => '')).split('\0');
  const added = keys.flatMap((key) => {
    const [, path = ''] = /^submodule\.([^]+)\.url$/.exec(key) ?? [];
    const repository = join('modules', path);
    const isKnown = submodules.some((each) => each.repository === repository);
    const isThere = repository.startsWith('modules/') && existsSync(join(own, repository, 'HEAD'));
    return isThere && !isKnown ? [{ path, repository, original: repository }] : [];
  });
  return [...submodules, ...added];
}

/**
 * Prints the commits to which anything leads in each repository, with its number and the name of what leads
 * there. Nobody looks through more than 200, and a command can create any number.
 */
const LIST = `
own=$(git rev-parse --absolute-git-dir) || exit
number=0
for repository; do
  {
    export GIT_DIR="$own/$repository"
    git log -1 --format='%H HEAD'
    git log -g --format='%H stash' refs/stash --
    git for-each-ref --sort=-committerdate --format='%(objectname) %(refname:lstrip=2)' refs/heads
    unset GIT_DIR
  } 2> /dev/null | head -n 200 | sed "s/^/$number /"
  number=$((number + 1))
done
`;

interface Tip {
  readonly commit: string;
  readonly name: string;
}

/** Brings the commits that the engineer's repository lacks there, and keeps each on a branch. */
async function takeCommits(
  original: string,
  env: Readonly<Record<string, string>>,
  session: string,
  tips: readonly Tip[],
  packOf: (wanted: string, known: string) => Promise<Buffer>,
): Promise<void> {
  if (!existsSync(join(original, 'HEAD'))) await createRepository(original);
  const git = (args: readonly string[], input?: Buffer) =>
    runSafeGit(original, ['--git-dir', original, ...args], { env, input, timeoutMs: PACK_MS });
  const known = await git(['for-each-ref', '--format=%(objectname)']);
  const isLost = (commit: string) =>
    git(['rev-list', '-n', '1', commit, '--not', '--all', '--']).then(
      (output) => output !== '',
      () => true,
    );
  const lost = new Map<string, string>();
  for (const { commit, name } of tips) {
    if (known.includes(commit) || lost.has(commit)) continue;
    if (await isLost(commit)) lost.set(commit, name);
  }
  if (lost.size === 0) return;
  const pack = await packOf([...lost.keys()].join('\n'), known);
  await git(['index-pack', '--stdin', '--fix-thin', '--strict'], pack);
  for (const [commit, name] of lost) {
    const isOwn = name === 'HEAD' || name === session || name.startsWith(`${session}.`);
    const word = name.replaceAll(/[^\p{L}\p{N}]+/gu, '-');
    const branch = name === 'HEAD' ? session : isOwn ? name : `${session}.${word}`;
    // Another one may have brought it with it.
    if (await isLost(commit)) await keepOnBranch(git, branch, commit);
  }
}

/** Creates what `git submodule update` would, for a submodule that only the session's worktree has had. */
async function createRepository(place: string): Promise<void> {
  await mkdir(dirname(place), { recursive: true });
  await runSafeGit(dirname(place), ['init', '-q', '--bare', '--template=', place]);
  await runSafeGit(place, ['--git-dir', place, 'config', 'core.bare', 'false']);
}

async function packOf(
  inWorktree: InWorktree,
  worktree: string,
  args: readonly string[],
  known: string,
): Promise<Buffer> {
  const pack: Buffer[] = [];
  await inWorktree(worktree, PACK, {
    args,
    input: known,
    onStdout: (bytes) => void pack.push(bytes),
    maxOutputBytes: MAX_PACK_BYTES,
    timeoutMs: PACK_MS,
  });
  return Buffer.concat(pack);
}

/** Prints the commits in `$2` with everything that the engineer's repository lacks. It has what comes in. */
const PACK = `
GIT_DIR=$(git rev-parse --absolute-git-dir)/$1 && export GIT_DIR || exit
known=$(git cat-file --batch-check='%(objecttype) %(objectname)' | awk '$1 == "commit" { print "^" $2 }')
printf '%s\\n' "$2" $known | git pack-objects -q --revs --thin --stdout
`;
