import { failureText } from '../../../shared/failureText.ts';
import { gitOutput } from '../../../shared/git.ts';
import { type BlameResult, parseBlameOutput } from './blameOutput.ts';
import {
  BRANCH_FORMAT,
  type BranchList,
  type CommitList,
  type DiffSummary,
  LOG_FORMAT,
  parseBranches,
  parseCommits,
  parseDiff,
  parseStatus,
  type RepoStatus,
} from './gitOutputs.ts';
import type { RepoConfigService } from './repoConfig.ts';
import { isInWorkTree } from './repoGit.ts';
import { assertNotSecret } from './repoPathGuard.ts';

export interface CommitOptions {
  /** Defaults to the current branch. */
  readonly branch?: string | undefined;
  /** Defaults to 20. */
  readonly limit?: number | undefined;
  /** Only commits that changed this file or folder. */
  readonly path?: string | undefined;
}

export interface DiffOptions {
  /** If missing, shows changes that aren't staged yet. */
  readonly fromCommit?: string | undefined;
  /** Defaults to the work tree. */
  readonly toCommit?: string | undefined;
  readonly path?: string | undefined;
}

/** Reads the history and state of the connected repositories. Never changes them. */
export interface GitService {
  getBranches(repoId: string): Promise<BranchList>;
  /** Newest first. */
  getCommits(repoId: string, options?: CommitOptions): Promise<CommitList>;
  /** Returns who last changed each line. Covers the whole file unless both ends are given. */
  getBlame(
    repoId: string,
    filePath: string,
    startLine?: number,
    endLine?: number,
  ): Promise<BlameResult>;
  getDiff(repoId: string, options?: DiffOptions): Promise<DiffSummary>;
  getStatus(repoId: string): Promise<RepoStatus>;
}

const DEFAULT_COMMITS = 20;

export function createGitService(
  repos: Pick<RepoConfigService, 'getRepo' | 'resolveRepoPath'>,
): GitService {
  /** Returns a function that runs git in the repository's folder. */
  async function getGit(repoId: string): Promise<(args: readonly string[]) => Promise<string>> {
    const repo = await repos.getRepo(repoId);
    if (!repo) throw new Error('Repository not found');
    if (!(await isInWorkTree(repo.path))) throw new Error('Not a git repository');
    return (args) => gitOutput(repo.path, args);
  }

  /**
   * Returns the path relative to the repository's folder. The history of secret files is off limits
   * too.
   */
  async function guardedPath(repoId: string, path: string): Promise<string> {
    const resolved = await repos.resolveRepoPath(repoId, path);
    assertNotSecret(resolved, path);
    return resolved.relPath;
  }

  return {
    async getBranches(repoId) {
      const git = await getGit(repoId);
      return parseBranches(await git(['branch', '--all', `--format=${BRANCH_FORMAT}`]));
    },

    async getCommits(repoId, { branch, limit, path } = {}) {
      const git = await getGit(repoId);
      const paths = path ? [await guardedPath(repoId, path)] : [];
      const count = limit && limit > 0 ? Math.ceil(limit) : DEFAULT_COMMITS;
      try {
        const options = ['-z', `--format=${LOG_FORMAT}`, '--no-show-signature', `-${count}`];
        return parseCommits(await git(['log', ...options, ...revisions(branch), '--', ...paths]));
      } catch (error) {
        if (!failureText(error).includes('does not have any commits')) throw error;
        return { commits: [], total: 0 };
      }
    },

    async getBlame(repoId, filePath, startLine, endLine) {
      const git = await getGit(repoId);
      const path = await guardedPath(repoId, filePath);
      const range = startLine && endLine ? [`-L${startLine},${endLine}`] : [];
      try {
        return parseBlameOutput(await git(['blame', '--porcelain', ...range, '--', path]));
      } catch (error) {
        throw failureText(error).includes('no such path') ? new Error('File not found') : error;
      }
    },

    async getDiff(repoId, { fromCommit, toCommit, path } = {}) {
      const git = await getGit(repoId);
      const range = fromCommit ? revisions(fromCommit, toCommit) : [];
      try {
        const paths = path ? [path] : [];
        return parseDiff(await git(['diff', '--numstat', '-z', ...range, '--', ...paths]));
      } catch (error) {
        // If a path follows, git words an unknown revision differently.
        const isUnknown = /unknown revision|bad revision/.test(failureText(error));
        throw isUnknown ? new Error('Invalid commit reference') : error;
      }
    },

    async getStatus(repoId) {
      const git = await getGit(repoId);
      const options = ['--porcelain=v2', '--branch', '--untracked-files=all', '-z'];
      return parseStatus(await git(['status', ...options]));
    },
  };
}

/** Names from outside must never be taken for options. */
function revisions(...names: readonly (string | undefined)[]): string[] {
  const named = names.filter((name) => name !== undefined && name !== '');
  return named.length > 0 ? ['--end-of-options', ...(named as string[])] : [];
}
