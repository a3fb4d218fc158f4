import { stat } from 'node:fs/promises';
import { join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { buildGlobArgs, type GlobFileHit, sortAndCapByMtime } from './globArgs.ts';
import { buildGrepArgs, type GrepOptions } from './grepArgs.ts';
import type { RepoConfig, RepoConfigService } from './repoConfig.ts';
import {
  assertNotSecret,
  isSecretRepoPath,
  RepoGoneError,
  RepoPathError,
  resolveWithinRepo,
  SecretFileError,
} from './repoPathGuard.ts';
import { runRipgrep } from './ripgrep.ts';

export interface GrepResult {
  /** As ripgrep prints them, with paths below the repository's folder. */
  readonly lines: readonly string[];
  readonly mode: GrepOptions['outputMode'];
}

export interface GlobOptions {
  readonly pattern: string;
  readonly path?: string | undefined;
  /** All repositories unless given. */
  readonly repoIds?: readonly string[] | undefined;
  /** 100 unless given. */
  readonly maxResults?: number | undefined;
}

export interface GlobResult {
  /** The newest first. */
  readonly files: readonly GlobFileHit[];
  readonly totalFiles: number;
  readonly truncated: boolean;
}

/** Searches the connected repositories by content and by name. */
export interface SearchService {
  grep(options: GrepOptions): Promise<GrepResult>;
  glob(options: GlobOptions): Promise<GlobResult>;
}

export const MAX_GREP_LINES = 2_000;
export const MAX_GLOB_COLLECT = 2_000;

export function createSearchService(repos: Pick<RepoConfigService, 'listRepos'>): SearchService {
  /** In the list's order; ids of no repository are passed over. */
  async function targets(repoIds: readonly string[] = []): Promise<readonly RepoConfig[]> {
    const all = await repos.listRepos();
    return repoIds.length === 0 ? all : all.filter((repo) => repoIds.includes(repo.id));
  }

  return {
    async grep(options) {
      const mode = options.outputMode;
      const [repo] = await targets(options.repoIds);
      if (!repo) return { lines: [], mode };
      const scoped = { ...options, path: await searchScope(repo, options.path) };
      const search = (literal = options.literal) =>
        runRipgrep(repo.path, buildGrepArgs({ ...scoped, literal }), MAX_GREP_LINES);
      const lines = await search().catch((error: Error) => {
        // Code such as `call(` is no regular expression, but can be looked for as it stands.
        if (!error.message.includes('regex parse error')) throw error;
        return search(true);
      });
      // ripgrep's order changes from run to run, and callers leaf through the files.
      const isFileList = mode === 'files_with_matches' || mode === 'count';
      return { lines: isFileList ? lines.toSorted() : lines, mode };
    },

    async glob({ pattern, path, repoIds, maxResults = 100 }) {
      const hits: GlobFileHit[] = [];
      let gone: RepoGoneError | undefined;
      for (const repo of await targets(repoIds)) {
        const room = MAX_GLOB_COLLECT - hits.length;
        if (room === 0) break;
        try {
          const args = buildGlobArgs(pattern, await searchScope(repo, path));
          const found = await runRipgrep(repo.path, args, room);
          const paths = found.filter((file) => !isSecretRepoPath(file));
          hits.push(...(await Promise.all(paths.map((file) => toHit(repo, file)))));
        } catch (error) {
          if (error instanceof RepoPathError || error instanceof SecretFileError) throw error;
          if (error instanceof RepoGoneError) gone = error;
          console.error(`Error globbing files in ${repo.name}:`, errorText(error));
        }
      }
      // The files may be in the one that couldn't be looked into.
      if (gone && hits.length === 0) throw gone;
      return { ...sortAndCapByMtime(hits, maxResults), totalFiles: hits.length };
    },
  };
}

/** The file or folder to search, below the repository's folder. */
async function searchScope(repo: RepoConfig, path?: string): Promise<string> {
  const resolved = await resolveWithinRepo(repo.path, path);
  assertNotSecret(resolved, path ?? '.');
  const info = await stat(resolved.realPath).catch(() => undefined);
  if (!info) throw new Error('Path not found');
  // ripgrep reads what it is told to, and a named pipe never ends.
  if (!info.isFile() && !info.isDirectory()) throw new Error('Path is not a regular file');
  return resolved.relPath;
}

async function toHit(repo: RepoConfig, path: string): Promise<GlobFileHit> {
  const info = await stat(join(repo.path, path)).catch(() => undefined);
  return { repoId: repo.id, repoName: repo.name, path, ...(info && { mtimeMs: info.mtimeMs }) };
}
