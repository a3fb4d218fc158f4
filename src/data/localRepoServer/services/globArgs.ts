import { excludeArgs } from './grepArgs.ts';

export interface GlobFileHit {
  readonly repoId: string;
  readonly repoName: string;
  readonly path: string;
  /** Missing if the file had disappeared by then. */
  readonly mtimeMs?: number;
}

/**
 * Excludes more than a search through contents, because freshly built files would always be the newest.
 */
export const GLOB_EXCLUDE_GLOBS = [
  '!node_modules/**',
  '!.git/**',
  '!dist/**',
  '!dist-electron/**',
  '!build/**',
  '!release/**',
  '!out/**',
  '!coverage/**',
  '!.next/**',
  '!__pycache__/**',
  '!package-lock.json',
  '!yarn.lock',
  '!pnpm-lock.yaml',
] as const;

export function buildGlobArgs(pattern: string, path?: string): string[] {
  const root = path?.trim() ? path : '.';
  return ['--files', '--hidden', '--glob', pattern, ...excludeArgs(GLOB_EXCLUDE_GLOBS), '--', root];
}

/** Newest first. */
export function sortAndCapByMtime(
  hits: readonly GlobFileHit[],
  limit: number,
): { files: GlobFileHit[]; truncated: boolean } {
  const sorted = hits.toSorted((one, other) => (other.mtimeMs ?? 0) - (one.mtimeMs ?? 0));
  return { files: sorted.slice(0, Math.max(0, limit)), truncated: hits.length > limit };
}
