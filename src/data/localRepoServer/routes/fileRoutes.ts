/*
 * Serves the content of a file, or a range of its lines, and the directory tree of a repository
 * over HTTP. The handlers only check the query and pass it to the file service. Failures are
 * thrown and left to `endpoint`, which picks the status by matching the words of the message
 * against the rules beside each handler.
 */
import {
  jsonReply,
  type LoopbackRequest,
  type LoopbackRoute,
} from '../../../shared/loopbackServer.ts';
import type { FileService } from '../services/fileService.ts';
import { endpoint, InvalidRequest, OUTSIDE_REPO, requiredQuery } from './endpoint.ts';

/**
 * The first matching rule wins, and a rule without its own message repeats the service's words. An
 * unknown repository on `/api/file` therefore answers FILE_NOT_FOUND with the text `Repository not
 * found`.
 */
export function fileRoutes(fileService: FileService): LoopbackRoute[] {
  return [
    {
      method: 'GET',
      path: '/api/file',
      answer: endpoint(
        async (request) => {
          const repoId = requiredQuery(request, 'repoId');
          const path = requiredQuery(request, 'path');
          const startLine = lineNumber(request, 'startLine');
          const endLine = lineNumber(request, 'endLine');
          return jsonReply(await fileService.readFile(repoId, path, startLine, endLine));
        },
        [
          OUTSIDE_REPO,
          { words: /not found/, status: 404, code: 'FILE_NOT_FOUND' },
          { words: /too large/, status: 413, code: 'FILE_TOO_LARGE' },
          {
            words: /binary/,
            status: 400,
            code: 'BINARY_FILE',
            message: 'Cannot read binary files',
          },
          {
            words: /directory/,
            status: 400,
            code: 'IS_DIRECTORY',
            message: 'Path is a directory, not a file',
          },
        ],
        { label: 'Error reading file:', code: 'INTERNAL_ERROR', message: 'Failed to read file' },
      ),
    },
    {
      method: 'GET',
      path: '/api/file/tree',
      answer: endpoint(
        async (request) => {
          // A missing depth becomes 0, and anything below 1 is then read as 2 levels.
          const depth = request.queryInteger('depth') ?? 0;
          const repoId = requiredQuery(request, 'repoId');
          const path = request.query('path');
          return jsonReply(await fileService.getTree(repoId, path, depth < 1 ? 2 : depth));
        },
        [
          OUTSIDE_REPO,
          { words: /not found/, status: 404, code: 'REPO_NOT_FOUND' },
          { words: /not a directory/, status: 400, code: 'NOT_A_DIRECTORY' },
        ],
        {
          label: 'Error getting tree:',
          code: 'INTERNAL_ERROR',
          message: 'Failed to get directory tree',
        },
      ),
    },
  ];
}

/**
 * Tells a parameter that was left out, which is fine and gives undefined, from one that holds no
 * number, which is refused. `startLine=x` is refused, while `2x` still reads as 2.
 */
function lineNumber(request: LoopbackRequest, name: string): number | undefined {
  const line = request.queryInteger(name);
  if (line === undefined && request.query(name) !== undefined) {
    throw new InvalidRequest(`${name} must be a number`);
  }
  return line;
}
