/*
 * Serves branches, commits, blame, diff and status of a repository over HTTP. The local helper
 * `route` builds every entry: it demands `repoId`, runs the given read on the git service and
 * sends the result as JSON. Failures go through `endpoint` with the rules of that route, and
 * whatever no rule matches becomes a GIT_ERROR with status 500.
 */
import {
  jsonReply,
  type LoopbackRequest,
  type LoopbackRoute,
} from '../../../shared/loopbackServer.ts';
import type { GitService } from '../services/gitService.ts';
import { endpoint, type FailureRule, OUTSIDE_REPO, requiredQuery } from './endpoint.ts';

const REPO_NOT_FOUND: FailureRule = { words: /not found/, status: 404, code: 'REPO_NOT_FOUND' };
/**
 * A larger limit is lowered to this, not refused.
 */
const MAX_COMMITS = 100;

/**
 * `requiredQuery` must run inside the function given to `endpoint`, as it does in `route`, so that
 * a missing parameter is caught and answered with status 400. Blame reads its line numbers
 * leniently: `startLine=no` counts as left out, where the file route would refuse it.
 */
export function gitRoutes(gitService: GitService): LoopbackRoute[] {
  /** `what` names the requested data in the log and in the reply. */
  const route = (
    name: string,
    what: string,
    read: (repoId: string, request: LoopbackRequest) => Promise<unknown>,
    rules: readonly FailureRule[] = [REPO_NOT_FOUND],
    label = what,
  ): LoopbackRoute => ({
    method: 'GET',
    path: `/api/git/${name}`,
    answer: endpoint(
      async (request) => jsonReply(await read(requiredQuery(request, 'repoId'), request)),
      rules,
      {
        label: `Error getting ${label}:`,
        code: 'GIT_ERROR',
        message: `Failed to get ${what}`,
      },
    ),
  });
  return [
    route('branches', 'branches', (repoId) => gitService.getBranches(repoId), [
      REPO_NOT_FOUND,
      { words: /Not a git repository/, status: 400, code: 'NOT_GIT_REPO' },
    ]),
    route('commits', 'commits', (repoId, request) => {
      // Missing and 0 both lead to the usual 20 commits, 50 stays 50, and 500 becomes 100.
      const limit = request.queryInteger('limit') ?? 0;
      return gitService.getCommits(repoId, {
        branch: request.query('branch'),
        limit: limit < 1 ? 20 : Math.min(limit, MAX_COMMITS),
        path: request.query('path'),
      });
    }),
    route(
      'blame',
      'blame information',
      async (repoId, request) =>
        gitService.getBlame(
          repoId,
          requiredQuery(request, 'path'),
          request.queryInteger('startLine'),
          request.queryInteger('endLine'),
        ),
      [OUTSIDE_REPO, { words: /not found/, status: 404, code: 'FILE_NOT_FOUND' }],
      'blame',
    ),
    route(
      'diff',
      'diff',
      (repoId, request) =>
        gitService.getDiff(repoId, {
          fromCommit: request.query('fromCommit'),
          toCommit: request.query('toCommit'),
          path: request.query('path'),
        }),
      [REPO_NOT_FOUND, { words: /Invalid commit/, status: 400, code: 'INVALID_COMMIT' }],
    ),
    route(
      'status',
      'repository status',
      (repoId) => gitService.getStatus(repoId),
      [REPO_NOT_FOUND],
      'status',
    ),
  ];
}
