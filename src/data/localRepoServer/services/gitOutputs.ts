// What git prints for the git service, and how to parse it. Fields are separated by NUL characters,
// because names may contain anything else.

export interface BranchList {
  /** Empty if the current branch has no commit yet. */
  readonly current: string;
  readonly branches: readonly Branch[];
}

export interface Branch {
  /** For example "main" or "origin/main". */
  readonly name: string;
  readonly isRemote: boolean;
  readonly lastCommit: string;
  readonly isCurrent: boolean;
}

export interface CommitList {
  readonly commits: readonly CommitSummary[];
  readonly total: number;
}

export interface CommitSummary {
  readonly hash: string;
  readonly shortHash: string;
  /** The first line of the commit's message. */
  readonly message: string;
  readonly author: string;
  readonly authorEmail: string;
  /** ISO 8601 with the author's own offset. */
  readonly date: string;
}

export interface DiffSummary {
  readonly files: readonly ChangedFile[];
  readonly totalAdditions: number;
  readonly totalDeletions: number;
}

interface ChangedFile {
  readonly path: string;
  readonly status: 'modified';
  readonly additions: number;
  readonly deletions: number;
  readonly binary: boolean;
}

export interface RepoStatus {
  /** "unknown" if a commit is checked out without a branch. */
  readonly branch: string;
  /** Commits that the upstream branch doesn't have. */
  readonly ahead: number;
  readonly behind: number;
  readonly staged: readonly string[];
  readonly modified: readonly string[];
  readonly untracked: readonly string[];
}

export const BRANCH_FORMAT = '%(refname)%00%(symref)%00%(objectname:short)%00%(HEAD)';

export function parseBranches(output: string): BranchList {
  const branches = output.split('\n').flatMap((line): Branch[] => {
    const [ref, symref, lastCommit, mark] = line.split('\0');
    // An alias for another branch, such as origin/HEAD, isn't a branch itself.
    if (!ref || symref || lastCommit === undefined) return [];
    const name = ref.replace(/^refs\/(heads|remotes)\//, '');
    const isRemote = ref.startsWith('refs/remotes/');
    return [{ name, isRemote, lastCommit, isCurrent: mark === '*' }];
  });
  return { current: branches.find((branch) => branch.isCurrent)?.name ?? '', branches };
}

export const LOG_FORMAT = '%H%x00%an%x00%ae%x00%aI%x00%s';

/** With `-z`, commits end with the same character that separates their fields. */
export function parseCommits(output: string): CommitList {
  const fields = output.split('\0');
  const commits: CommitSummary[] = [];
  for (let at = 0; at + 5 <= fields.length; at += 5) {
    const [hash = '', author = '', authorEmail = '', date = '', message = ''] = fields.slice(at);
    commits.push({ hash, shortHash: hash.slice(0, 7), message, author, authorEmail, date });
  }
  return { commits, total: commits.length };
}

/** `git diff --numstat -z`: for a moved file the name is empty, and its old and new names follow. */
export function parseDiff(output: string): DiffSummary {
  const fields = output.split('\0');
  const files: ChangedFile[] = [];
  for (let at = 0; at < fields.length; at++) {
    const [, added, deleted, name] = /^(\S+)\t(\S+)\t([^]*)$/.exec(fields[at] ?? '') ?? [];
    if (added === undefined) continue;
    const path = name || (fields[(at += 2)] ?? '');
    const binary = added === '-';
    const [additions, deletions] = binary ? [0, 0] : [Number(added), Number(deleted)];
    files.push({ path, status: 'modified', additions, deletions, binary });
  }
  return {
    files,
    totalAdditions: files.reduce((sum, file) => sum + file.additions, 0),
    totalDeletions: files.reduce((sum, file) => sum + file.deletions, 0),
  };
}

/** How many fields come before the path in each kind of changed entry. */
const FIELDS_BEFORE_PATH: Readonly<Record<string, number>> = { '1': 8, '2': 9, u: 10 };

/** `git status --porcelain=v2 --branch -z` */
export function parseStatus(output: string): RepoStatus {
  const entries = output.split('\0');
  const header = (name: string) =>
    entries.find((entry) => entry.startsWith(`# ${name} `))?.slice(name.length + 3);
  const branch = header('branch.head') ?? '(detached)';
  const [ahead = 0, behind = 0] = header('branch.ab')?.split(' ').map(Number) ?? [];
  const staged: string[] = [];
  const modified: string[] = [];
  const untracked: string[] = [];
  for (let at = 0; at < entries.length; at++) {
    const fields = (entries[at] ?? '').split(' ');
    const [kind = '', state = ''] = fields;
    const path = fields.slice(FIELDS_BEFORE_PATH[kind] ?? 1).join(' ');
    if (kind === '?') untracked.push(path);
    if (FIELDS_BEFORE_PATH[kind] === undefined) continue;
    // The first letter is for the index, the second for the work tree. A conflict isn't in the index
    // yet.
    if (state[0] !== '.' && kind !== 'u') staged.push(path);
    if (state[1] !== '.') modified.push(path);
    // The old name of a moved file.
    if (kind === '2') at += 1;
  }
  return {
    branch: branch === '(detached)' ? 'unknown' : branch,
    ahead,
    behind: Math.abs(behind),
    staged,
    modified,
    untracked,
  };
}
