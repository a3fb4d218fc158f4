/*
 * Tests the repository server from outside, with real HTTP requests to a server on the loopback
 * address. Before each test a git repository with one commit is connected under the name `Mine`,
 * and its id is kept for the requests. `send` reduces a reply to its status and JSON, so the tests
 * can run through tables of requests and expected pairs. `choice` and `clock` are read at the time
 * of use, which lets a test change the picked folder and the time while the server runs.
 */
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';

import { afterEach, beforeEach, expect, it, vi } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { newTestRepository, type TestRepository } from '../../shared/testRepository.ts';
import { createDefaultRepositories } from './repositories.ts';
import { createLocalRepoServer } from './server.ts';

let server: Server;
let source: TestRepository;
let choice: string | undefined;
let clock: number;
/** The id of the connected repository. */
let id: string;

beforeEach(async () => {
  // Failing requests are logged, which would otherwise clutter the test output.
  vi.spyOn(console, 'error').mockReturnValue();
  source = await newTestRepository();
  await source.commit('first', {
    'src/a.ts': 'one\ntwo (2)\nthree\n',
    '.env': 'KEY=1',
    'b.PY': '',
  });
  // A folder of its own for `repos.json` keeps the list of one test out of the next.
  const repositories = createDefaultRepositories(newTestFolder());
  ({ id } = await repositories.repoConfigService.addRepo(source.folder, 'Mine'));
  const pickFolder = () => Promise.resolve(choice);
  clock = Date.parse('2026-06-02T08:00:00.000Z');
  const now = () => clock;
  server = createLocalRepoServer({ repositories, pickFolder, version: '1.2.3', now }).create();
  // Port 0 makes the system choose a free port. `send` can ask for it only once the server is
  // listening, hence the wait.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});

afterEach(() => {
  server.close();
  vi.restoreAllMocks();
});

async function send(method: string, path: string, json?: unknown) {
  const { port } = server.address() as AddressInfo;
  // Spreading `false` adds nothing, so without `json` the request has neither a body nor a content
  // type.
  const reply = await fetch(`http://127.0.0.1:${port}/api/${path}`, {
    method,
    ...(json !== undefined && {
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(json),
    }),
  });
  return [reply.status, await reply.json()];
}

const failure = (code: string, message: string) => ({ error: { code, message } });

it('answers requests about a repository', async () => {
  clock += 61_999;
  const timestamp = '2026-06-02T08:01:01.999Z';
  const commit = { message: 'first', author: 'Åse Berg' };
  // Only the listed fields are compared. The repository counts 2 files, `.env` and `b.PY`, as
  // `src` is a directory, and the upper-case extension still gives Python. `endLine=2x` reads as
  // 2, `depth=0` as two levels, which is why `a.ts` appears inside `src`, and `limit=0` as the
  // usual limit. Blame ignores `startLine=no` and returns all three lines.
  for (const [path, json] of [
    ['health', { status: 'ok', version: '1.2.3', uptime: 61, timestamp }],
    ['repos', { repos: [{ id, name: 'Mine', fileCount: 2, languages: ['Python'] }] }],
    [`file?repoId=${id}&path=src/a.ts&startLine=2&endLine=2x`, { content: 'two (2)' }],
    [
      `file/tree?repoId=${id}&depth=0`,
      { tree: { children: [{ children: [{ name: 'a.ts' }] }, {}, {}] } },
    ],
    [`git/branches?repoId=${id}`, { current: 'main' }],
    [`git/commits?repoId=${id}&limit=0&path=src`, { commits: [commit], total: 1 }],
    [`git/blame?repoId=${id}&path=src/a.ts&startLine=no&endLine=2`, { lines: { length: 3 } }],
    [`git/diff?repoId=${id}`, { files: [] }],
    [`git/status?repoId=${id}`, { branch: 'main' }],
  ] as const) {
    expect(await send('GET', path), path).toMatchObject([200, json]);
  }
});

it('searches with and without regular expressions', async () => {
  const match = { repoId: id, repoName: 'Mine', lines: ['src/a.ts:2:two (2)'] };
  // No context lines, so the results hold matches only. The types are given once with and once
  // without a dot.
  const search = { contextLines: 0, fileTypes: ['.ts', 'js'] };
  // The first query is trimmed and its parentheses are taken literally, and case is ignored unless
  // asked for. `tw` is no whole word in `two`, but `t.o` as an expression is. The letter `t` also
  // occurs in `three`, so the last case shows that the limit stops after one match.
  for (const [options, results] of [
    [{ query: ' TWO (2) ' }, [match]],
    [{ query: 'TWO', caseSensitive: true }, []],
    [{ query: 'tw', wholeWord: true }, []],
    [{ query: 't.o', regex: true, wholeWord: true }, [match]],
    [{ query: 'two', repoIds: ['other'] }, []],
    [{ query: 't', maxResults: 1 }, [match]],
  ] as const) {
    expect(await send('POST', 'search', { ...search, ...options })).toEqual([200, { results }]);
  }
  expect(await send('POST', 'search/files', { pattern: '*.ts' })).toMatchObject([
    200,
    { files: [{ path: 'src/a.ts' }], truncated: false },
  ]);
});

it('manages the list', async () => {
  choice = undefined;
  expect(await send('POST', 'repos/pick')).toEqual([200, { canceled: true }]);
  choice = source.folder;
  const exists = [409, failure('REPO_EXISTS', 'Repository already configured')];
  // The folder was connected before the test, so picking it again is a conflict.
  expect(await send('POST', 'repos/pick')).toEqual(exists);
  expect(await send('POST', `repos/${id}/refresh`)).toMatchObject([200, { id, name: 'Mine' }]);
  expect(await send('DELETE', `repos/${id}`)).toEqual([200, { success: true }]);
  const unknown = [404, failure('REPO_NOT_FOUND', `Repository with ID '${id}' not found`)];
  // The id is gone after the first removal, so removing and refreshing it now both end in the same
  // 404.
  expect(await send('DELETE', `repos/${id}`)).toEqual(unknown);
  expect(await send('POST', `repos/${id}/refresh`)).toEqual(unknown);
  expect(await send('POST', 'repos', { path: source.folder })).toMatchObject([
    201,
    { path: source.folder },
  ]);
});

// Rows hold the request, the status, the error and sometimes a body. The path `.env.not%20found`
// checks that words inside a path aren't mistaken for the reason of a failure: it must give 500
// like `.env`, not 404. Commits have no rule for paths outside the repository, so `../a` gives the
// general GIT_ERROR there, while blame answers PATH_OUTSIDE_REPO.
it('distinguishes failures', async () => {
  const outside = failure('PATH_OUTSIDE_REPO', 'Path traversal attempt blocked');
  // Exists but is no git repository, which serves both adding by path and picking.
  const folder = newTestFolder();
  choice = folder;
  for (const [request, status, error, body] of [
    ['GET search', 404, failure('NOT_FOUND', 'Endpoint not found')],
    ['GET file?path=a', 400, failure('INVALID_REQUEST', 'repoId is required')],
    ['GET file?repoId=ID&path=', 400, failure('INVALID_REQUEST', 'path is required')],
    [
      'GET file?repoId=ID&path=b.PY&startLine=x',
      400,
      failure('INVALID_REQUEST', 'startLine must be a number'),
    ],
    ['GET file?repoId=ID&path=../a', 400, outside],
    ['GET file/tree?repoId=ID&path=/etc', 400, outside],
    ['GET git/blame?repoId=ID&path=../a', 400, outside],
    ['GET git/commits?repoId=ID&path=../a', 500, failure('GIT_ERROR', 'Failed to get commits')],
    ['GET file?repoId=ID&path=.env', 500, failure('INTERNAL_ERROR', 'Failed to read file')],
    [
      'GET file?repoId=ID&path=.env.not%20found',
      500,
      failure('INTERNAL_ERROR', 'Failed to read file'),
    ],
    [
      'GET git/blame?repoId=ID&path=.env',
      500,
      failure('GIT_ERROR', 'Failed to get blame information'),
    ],
    [
      'GET file?repoId=ID&path=src',
      400,
      failure('IS_DIRECTORY', 'Path is a directory, not a file'),
    ],
    ['GET file?repoId=x&path=a', 404, failure('FILE_NOT_FOUND', 'Repository not found')],
    ['GET file/tree?repoId=ID&path=gone', 404, failure('REPO_NOT_FOUND', 'Path not found')],
    [
      'GET git/diff?repoId=ID&fromCommit=x',
      400,
      failure('INVALID_COMMIT', 'Invalid commit reference'),
    ],
    ['POST repos', 400, failure('INVALID_REQUEST', 'Path is required')],
    ['POST repos', 400, failure('NOT_GIT_REPO', 'Path is not a git repository'), { path: folder }],
    ['POST repos/pick', 400, failure('NOT_GIT_REPO', 'Selected folder is not a git repository')],
    [
      'POST search',
      400,
      failure('INVALID_REQUEST', 'Query is required and must be a non-empty string'),
      { query: ' ' },
    ],
  ] as const) {
    // Puts the real id in place of the first `ID`, then splits at the space. A space within a path
    // has to be written as `%20`, or the rest of the path would be lost.
    const [method = '', path = ''] = request.replace('ID', id).split(' ');
    // The request is passed as the message, so a failing row can be told from the others.
    expect(await send(method, path, body), request).toEqual([status, error]);
  }
});
