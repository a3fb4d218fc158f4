/*
 * Turns a map of ids to folders into a fixed list of repositories and answers lookups from it.
 * Paths still go through the real `resolveWithinRepo`, so its checks apply in tests too.
 */
import type { RepoConfig, RepoConfigService } from './repoConfig.ts';
import { resolveWithinRepo } from './repoPathGuard.ts';

/** Returns a list of connected repositories without a file, each folder under its own id. */
export function testRepos(
  folders: Readonly<Record<string, string>>,
): Pick<RepoConfigService, 'listRepos' | 'getRepo' | 'resolveRepoPath'> {
  const repos = Object.entries(folders).map(([id, path]): RepoConfig => ({
    id,
    name: `name of ${id}`,
    path,
    addedAt: '',
  }));
  const find = (id: string) => repos.find((repo) => repo.id === id);
  return {
    listRepos: () => Promise.resolve(repos),
    getRepo: (id) => Promise.resolve(find(id)),
    async resolveRepoPath(id, path) {
      // Unlike `getRepo`, which gives undefined for an unknown id, this rejects.
      const repo = find(id);
      if (!repo) throw new Error('Repository not found');
      return { repo, ...(await resolveWithinRepo(repo.path, path)) };
    },
  };
}
