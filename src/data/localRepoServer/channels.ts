/*
 * Registers the page's channels for listing, adding, removing, refreshing and picking
 * repositories, and one for the program's health. The repository channels run their work through
 * `answer`, which turns a thrown error into a refusal whose code depends on the words of its
 * message. `repos:pick` records the chosen folder in a set that `repos:add` consults. That set
 * lives only as long as this registration, while the list is kept by the service.
 */
import { resolve } from 'node:path';

import type { MessageRouter } from '../../bridge/router.ts';
import { errorText } from '../../shared/errors.ts';
import { textField } from '../../shared/input.ts';
import type { FolderPicker } from './folderPicker.ts';
import type { RepoErrorCode, RepoRefusal } from './repoAnswer.ts';
import { describeRepos, LANGUAGE_NAMES } from './repoList.ts';
import type { RepoConfigService } from './services/repoConfig.ts';
import { isInWorkTree } from './services/repoGit.ts';

interface RepoChannelsOptions {
  readonly repoConfigService: RepoConfigService;
  readonly pickFolder: FolderPicker;
  /** The version of the program. */
  readonly version: string;
  /**
   * Returns milliseconds, as `Date.now` does.
   */
  readonly now?: () => number;
}

/**
 * Gives the page access to the connected repositories. Agents can read everything that is connected, so
 * only folders that the engineer has chosen in the system's own dialog are accepted.
 */
export function registerRepoIpc(
  router: MessageRouter,
  { repoConfigService, pickFolder, version, now = Date.now }: RepoChannelsOptions,
): void {
  // Uptime counts from registration, in whole seconds: 61,999 ms later it is 61.
  const startedAt = now();
  const dialogPickedPaths = new Set<string>();

  router.handle('repos:status', () => ({
    ok: true,
    health: { status: 'ok', version, uptime: Math.floor((now() - startedAt) / 1_000) },
  }));

  router.handle('repos:list', () =>
    answer('list failed', async () => {
      const repos = await repoConfigService.listRepos();
      return { ok: true, repos: await describeRepos(repos, LANGUAGE_NAMES) };
    }),
  );

  router.handle('repos:add', (_event, input) =>
    answer('add failed', async () => {
      const path = textField(input, 'path');
      if (!path) return refuse('Path is required', 'INVALID_REQUEST');
      // Both sides go through `resolve`, so `/a/b/` and `/a/c/../b` match a picked `/a/b`. It
      // works on the text alone and doesn't follow symbolic links.
      if (!dialogPickedPaths.has(resolve(path))) {
        return refuse(
          'Choose the repository folder with the folder picker (repos:pick)',
          'PICK_REQUIRED',
        );
      }
      return { ok: true, repo: await repoConfigService.addRepo(path, textField(input, 'name')) };
    }),
  );

  router.handle('repos:remove', (_event, input) =>
    answer('remove failed', async () => {
      const id = textField(input, 'id');
      if (!id) return refuse('id required', 'INVALID_REQUEST');
      return (await repoConfigService.removeRepo(id)) ? { ok: true } : unknownRepo();
    }),
  );

  router.handle('repos:refresh', (_event, input) =>
    answer('refresh failed', async () => {
      const id = textField(input, 'id');
      if (!id) return refuse('id required', 'INVALID_REQUEST');
      // An unknown id gives an empty result, but a folder that is gone makes this throw, which
      // ends as PATH_NOT_FOUND.
      const repo = await repoConfigService.refreshRepo(id);
      return repo ? { ok: true, repo } : unknownRepo();
    }),
  );

  router.handle('repos:pick', () =>
    answer('pick failed', async () => {
      const folder = await pickFolder();
      if (!folder) return { ok: true, canceled: true };
      // Recorded before the git check, so that a later `repos:add` for a refused folder reports
      // what is wrong with it instead of asking for another pick.
      dialogPickedPaths.add(resolve(folder));
      if (!(await isInWorkTree(folder))) {
        return refuse('Selected folder is not a git repository', 'NOT_GIT_REPO');
      }
      return { ok: true, repo: await repoConfigService.addRepo(folder) };
    }),
  );
}

const refuse = (error: string, code: RepoErrorCode): RepoRefusal => ({ ok: false, error, code });
const unknownRepo = () => refuse('Repository not found', 'REPO_NOT_FOUND');

/** Returns the result of the work. A failure is reported in its own words, or as `failure`. */
async function answer<Reply>(
  failure: string,
  work: () => Promise<Reply>,
): Promise<Reply | RepoRefusal> {
  try {
    // Without `await`, a rejected promise would leave this function without passing through the
    // `catch`.
    return await work();
  } catch (error) {
    const message = errorText(error) || failure;
    return refuse(message, classifyRepoError(message));
  }
}

/**
 * The codes hang on the wording of the errors, so rewording one in a service can change its code.
 * For example, `Repository path no longer exists` gives PATH_NOT_FOUND, and text that fits no case
 * gives INTERNAL_ERROR.
 */
function classifyRepoError(message: string): RepoErrorCode {
  if (/does not exist|no longer exists/.test(message)) return 'PATH_NOT_FOUND';
  if (message.includes('not a git repository')) return 'NOT_GIT_REPO';
  return message.includes('already configured') ? 'REPO_EXISTS' : 'INTERNAL_ERROR';
}
