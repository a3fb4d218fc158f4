/*
 * Lets pages in a browser list, add, remove, refresh and pick repositories over HTTP. The handlers
 * call the same service as the page's channels but signal failure by throwing, and `endpoint`
 * turns the words of the error into a status and a code. Because of that, the messages thrown here
 * and the patterns of the rules have to stay in step.
 */
import { textField } from '../../../shared/input.ts';
import { jsonReply, type LoopbackRoute } from '../../../shared/loopbackServer.ts';
import type { FolderPicker } from '../folderPicker.ts';
import { describeRepos, LANGUAGE_NAMES } from '../repoList.ts';
import type { RepoConfigService } from '../services/repoConfig.ts';
import { isInWorkTree } from '../services/repoGit.ts';
import { endpoint, type FailureRule, InvalidRequest } from './endpoint.ts';

/**
 * Matches exactly the text that `unknownId` builds, so other errors with "not found" in them don't
 * turn into a 404. The `s` flag lets the id contain line breaks.
 */
const UNKNOWN_ID: FailureRule = {
  words: /^Repository with ID '.*' not found$/s,
  status: 404,
  code: 'REPO_NOT_FOUND',
};
/**
 * Covers both the error thrown below for a picked folder and the one from `addRepo`. Without a
 * message of its own, the rule sends the words of the error to the page.
 */
const NOT_GIT_REPO: FailureRule = {
  words: /not a git repository/,
  status: 400,
  code: 'NOT_GIT_REPO',
};
const REPO_EXISTS: FailureRule = { words: /already configured/, status: 409, code: 'REPO_EXISTS' };

const unknownId = (id: string) => new Error(`Repository with ID '${id}' not found`);

/**
 * `MORE_LANGUAGE_NAMES` is declared further down, which works because it is read only when a
 * request arrives.
 */
export function repoRoutes(
  repoConfigService: RepoConfigService,
  pickFolder: FolderPicker,
): LoopbackRoute[] {
  // `label` starts the line in the log, while `message` is what the page sees when no rule
  // matches.
  const failedTo = (what: string, label: string) => ({
    label: `Error ${label}:`,
    code: 'INTERNAL_ERROR',
    message: `Failed to ${what}`,
  });
  return [
    {
      method: 'GET',
      path: '/api/repos',
      answer: endpoint(
        async () => {
          const repos = await repoConfigService.listRepos();
          return jsonReply({ repos: await describeRepos(repos, MORE_LANGUAGE_NAMES) });
        },
        [],
        failedTo('list repositories', 'listing repos'),
      ),
    },
    {
      method: 'POST',
      path: '/api/repos',
      answer: endpoint(
        async ({ body }) => {
          const path = textField(body, 'path');
          if (!path) throw new InvalidRequest('Path is required');
          return jsonReply(await repoConfigService.addRepo(path, textField(body, 'name')), 201);
        },
        [
          { words: /does not exist/, status: 400, code: 'PATH_NOT_FOUND' },
          NOT_GIT_REPO,
          REPO_EXISTS,
        ],
        failedTo('add repository', 'adding repo'),
      ),
    },
    {
      method: 'DELETE',
      path: '/api/repos/:id',
      answer: endpoint(
        async ({ params: { id = '' } }) => {
          // Removing the same id twice gives 200 first and then 404.
          if (!(await repoConfigService.removeRepo(id))) throw unknownId(id);
          return jsonReply({ success: true });
        },
        [UNKNOWN_ID],
        failedTo('remove repository', 'removing repo'),
      ),
    },
    {
      method: 'POST',
      path: '/api/repos/:id/refresh',
      answer: endpoint(
        async ({ params: { id = '' } }) => {
          // There are two ways to fail: an empty result means that the id is unknown (404), and an
          // error saying that the path no longer exists means that the folder is gone (400).
          const repo = await repoConfigService.refreshRepo(id);
          if (!repo) throw unknownId(id);
          return jsonReply(repo);
        },
        [UNKNOWN_ID, { words: /no longer exists/, status: 400, code: 'PATH_NOT_FOUND' }],
        failedTo('refresh repository', 'refreshing repo'),
      ),
    },
    {
      method: 'POST',
      path: '/api/repos/pick',
      answer: endpoint(
        async () => {
          const folder = await pickFolder();
          // Cancelling the dialog is a normal outcome, so it gets status 200 and not an error.
          if (!folder) return jsonReply({ canceled: true });
          if (!(await isInWorkTree(folder))) {
            throw new Error('Selected folder is not a git repository');
          }
          return jsonReply(await repoConfigService.addRepo(folder), 201);
        },
        [NOT_GIT_REPO, REPO_EXISTS],
        failedTo('add repository', 'picking repo'),
      ),
    },
  ];
}

/** Pages in a browser see more languages than the program's own page. */
const MORE_LANGUAGE_NAMES = {
  ...LANGUAGE_NAMES,
  '.vue': 'Vue',
  '.svelte': 'Svelte',
  '.html': 'HTML',
  '.css': 'CSS',
  '.scss': 'SCSS',
  '.yaml': 'YAML',
  '.yml': 'YAML',
  '.json': 'JSON',
};
