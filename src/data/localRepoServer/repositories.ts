import { join } from 'node:path';

import { createFileService, type FileService } from './services/fileService.ts';
import { createGitService, type GitService } from './services/gitService.ts';
import { createRepoConfigService, type RepoConfigService } from './services/repoConfig.ts';
import { createSearchService, type SearchService } from './services/searchService.ts';

/** The engineer's connected repositories: their list, and what can be read from them. */
export interface Repositories {
  readonly repoConfigService: RepoConfigService;
  readonly fileService: FileService;
  readonly searchService: SearchService;
  readonly gitService: GitService;
}

/** Stored in `repos.json` in the user-data folder, which is read when it is first needed. */
export function createDefaultRepositories(userDataFolder: string): Repositories {
  const repoConfigService = createRepoConfigService(join(userDataFolder, 'repos.json'));
  return {
    repoConfigService,
    fileService: createFileService(repoConfigService),
    searchService: createSearchService(repoConfigService),
    gitService: createGitService(repoConfigService),
  };
}
