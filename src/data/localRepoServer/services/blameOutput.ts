export interface BlameLine {
  /** In the current file, starting at 1. */
  readonly lineNumber: number;
  readonly content: string;
  /** The last change to the line. Fields that git doesn't report are empty. */
  readonly commit: BlameCommit;
}

interface BlameCommit {
  readonly hash: string;
  readonly shortHash: string;
  readonly author: string;
  /** In UTC. */
  readonly date: string;
  /** The first line of the commit's message. */
  readonly message: string;
}

export interface BlameResult {
  readonly lines: readonly BlameLine[];
}

const HEADER = /^([0-9a-f]{40})\s+\d+\s+(\d+)/;

/** Parses `git blame --porcelain`, which describes each commit only at its first occurrence. */
export function parseBlameOutput(output: string): BlameResult {
  const known = new Map<string, BlameCommit>();
  const lines: BlameLine[] = [];
  const rows = output.split('\n');
  for (let at = 0; at < rows.length; at++) {
    const [, hash, lineNumber] = HEADER.exec(rows[at] ?? '') ?? [];
    if (hash === undefined) continue;
    const start = at + 1;
    // The line's own text follows the description of its commit, after a tab.
    for (at = start; at < rows.length && !rows[at]?.startsWith('\t'); at++);
    const commit = known.get(hash) ?? readCommit(hash, rows.slice(start, at));
    known.set(hash, commit);
    const content = rows[at]?.slice(1);
    if (content !== undefined) lines.push({ lineNumber: Number(lineNumber), content, commit });
  }
  return { lines };
}

function readCommit(hash: string, rows: readonly string[]): BlameCommit {
  const field = (name: string) =>
    rows.find((row) => row.startsWith(`${name} `))?.slice(name.length + 1) ?? '';
  const seconds = field('author-time');
  return {
    hash,
    shortHash: hash.slice(0, 7),
    author: field('author'),
    date: seconds && new Date(Number(seconds) * 1_000).toISOString(),
    message: field('summary'),
  };
}
