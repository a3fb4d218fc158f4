import { stat } from 'node:fs/promises';
import { join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { buildGlobArgs, type GlobFileHit, sortAndCapByMtime } from './globArgs.ts';
import { buildGrepArgs, type GrepOptions } from './grepArgs.ts';
import type { RepoConfig, RepoConfigService } from './repoConfig.ts';
import {
  assertNotSecret,
  isSecretRepoPath,
  RepoPathError,
  resolveWithinRepo,
  SecretFileError,
} from './repoPathGuard.ts';
import { RipgrepError, runRipgrep } from './ripgrep.ts';

export interface GrepResult {
  /** As printed by ripgrep, with paths relative to the repository's folder. */
  readonly lines: readonly string[];
  readonly mode: GrepOptions['outputMode'];
}

export interface GlobOptions {
  readonly pattern: string;
  readonly path?: string | undefined;
  /** Defaults to all repositories. */
  readonly repoIds?: readonly string[] | undefined;
  /** Defaults to 100. */
  readonly maxResults?: number | undefined;
}

export interface GlobResult {
  /** Newest first. */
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
  /** In the order of the list. Unknown ids are skipped. */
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
      const search = (more?: Partial<GrepOptions>) =>
        runRipgrep(repo.path, buildGrepArgs({ ...scoped, ...more }), MAX_GREP_LINES);
      const lines = await search().catch((error: unknown) => {
        // Code such as `call(` or `"\n"` isn't a valid regular expression, but can be searched for
        // literally.
        if (!(error instanceof RipgrepError) || error.exitCode !== 2) throw error;
        const hasLines = options.pattern.includes('\n');
        return search({ literal: true, multiline: hasLines || options.multiline });
      });
      // ripgrep's order changes from run to run, but callers page through the files.
      const isFileList = mode === 'files_with_matches' || mode === 'count';
      return { lines: isFileList ? lines.toSorted() : lines, mode };
    },

    async glob({ pattern, path, repoIds, maxResults = 100 }) {
      const hits: GlobFileHit[] = [];
      const repositories = await targets(repoIds);
      let withoutPath = 0;
      let failure: string | undefined;
      for (const repo of repositories) {
        const room = MAX_GLOB_COLLECT - hits.length;
        if (room === 0) break;
        try {
          const args = buildGlobArgs(pattern, await searchScope(repo, path));
          const found = await runRipgrep(repo.path, args, room);
          const paths = found.filter((file) => !isSecretRepoPath(file));
          hits.push(...(await Promise.all(paths.map((file) => toHit(repo, file)))));
        } catch (error) {
          if (error instanceof RepoPathError || error instanceof SecretFileError) throw error;
          const reason = errorText(error);
          console.error(`Error globbing files in ${repo.name}:`, reason);
          if (reason === PATH_NOT_FOUND) withoutPath += 1;
          else failure ??= `Can't search ${repo.name}: ${reason}`;
        }
      }
      // A folder only has to exist in one of them.
      if (withoutPath > 0 && withoutPath === repositories.length) failure = PATH_NOT_FOUND;
      // The files may be in the repository that couldn't be searched.
      if (failure && hits.length === 0) throw new Error(failure);
      return { ...sortAndCapByMtime(hits, maxResults), totalFiles: hits.length };
    },
  };
}

const PATH_NOT_FOUND = 'Path not found';

/** Returns the file or folder to search, relative to the repository's folder. */
async function searchScope(repo: RepoConfig, path?: string): Promise<string> {
  const resolved = await resolveWithinRepo(repo.path, path);
  assertNotSecret(resolved, path ?? '.');
  const info = await stat(resolved.realPath).catch(() => undefined);
  if (!info) throw new Error(PATH_NOT_FOUND);
  // ripgrep reads any path that it gets, and a named pipe never ends.
  if (!info.isFile() && !info.isDirectory()) throw new Error('Path is not a regular file');
  return resolved.relPath;
}

async function toHit(repo: RepoConfig, path: string): Promise<GlobFileHit> {
  const info = await stat(join(repo.path, path)).catch(() => undefined);
  return { repoId: repo.id, repoName: repo.name, path, ...(info && { mtimeMs: info.mtimeMs }) };
}
