/*
 * Narrows the local repository services to the operations agent tools call, and supplies
 * repositories together with the branch each has checked out. The services are passed in
 * ready-made, so nothing here opens or stores a repository.
 */
import type { Repositories } from '../../data/localRepoServer/repositories.ts';
import type { FileService } from '../../data/localRepoServer/services/fileService.ts';
import type { GitService } from '../../data/localRepoServer/services/gitService.ts';
import type {
  RepoConfig,
  RepoConfigService,
} from '../../data/localRepoServer/services/repoConfig.ts';
import { readBranch } from '../../data/localRepoServer/services/repoGit.ts';
import type { SearchService } from '../../data/localRepoServer/services/searchService.ts';

/** What agents may do with the connected repositories: read them. */
export type RepoServices = Pick<RepoConfigService, 'listRepos'> &
  SearchService &
  FileService &
  Pick<GitService, 'getCommits'>;

/** Returns the repositories with their current branches, which change all the time. */
export async function reposWithBranches({
  listRepos,
}: Pick<RepoServices, 'listRepos'>): Promise<RepoConfig[]> {
  return await Promise.all(
    (await listRepos()).map(async (repo) => {
      // If no branch comes back, the entry from listRepos is passed on unchanged. One rejected
      // read rejects the whole list.
      const currentBranch = await readBranch(repo.path);
      return currentBranch ? { ...repo, currentBranch } : repo;
    }),
  );
}

export function createRepoServices(repositories: Repositories): RepoServices {
  const { repoConfigService, searchService, fileService, gitService } = repositories;
  // The tools destructure these functions and call them without their object, so none may depend
  // on `this`.
  return {
    listRepos: repoConfigService.listRepos,
    ...searchService,
    ...fileService,
    getCommits: gitService.getCommits,
  };
}
