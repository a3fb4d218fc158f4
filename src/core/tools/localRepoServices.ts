import type { Repositories } from '../../data/localRepoServer/repositories.ts';
import type { FileService } from '../../data/localRepoServer/services/fileService.ts';
import type { GitService } from '../../data/localRepoServer/services/gitService.ts';
import type { RepoConfigService } from '../../data/localRepoServer/services/repoConfig.ts';
import type { SearchService } from '../../data/localRepoServer/services/searchService.ts';

/** What agents may do with the connected repositories: read them. */
export type RepoServices = Pick<RepoConfigService, 'listRepos'> &
  SearchService &
  FileService &
  Pick<GitService, 'getCommits'>;

export function createRepoServices(repositories: Repositories): RepoServices {
  const { repoConfigService, searchService, fileService, gitService } = repositories;
  return {
    listRepos: repoConfigService.listRepos,
    ...searchService,
    ...fileService,
    getCommits: gitService.getCommits,
  };
}
