/*
 * Runs the repository channels against a test router and a real git repository in a test folder.
 * Before each test the user data is fresh and `start` registers the channels. Calling `start`
 * again stands for a restart of the program: the picked folders are forgotten, while the stored
 * list stays. `choice` and `clock` are read when a channel needs them, so a test steers the dialog
 * and the time by assigning them.
 */
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, it } from 'vitest';

import { createTestRouter, type TestRouter } from '../../bridge/testRouter.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { newTestRepository, type TestRepository } from '../../shared/testRepository.ts';
import { registerRepoIpc } from './channels.ts';
import { createDefaultRepositories } from './repositories.ts';

let router: TestRouter;
let userData: string;
let source: TestRepository;
let clock: number;
/** What the engineer chooses in the dialog. */
let choice: string | undefined;

function start(): void {
  router = createTestRouter();
  const { repoConfigService } = createDefaultRepositories(userData);
  registerRepoIpc(router, {
    repoConfigService,
    pickFolder: () => Promise.resolve(choice),
    version: '1.2.3',
    now: () => clock,
  });
}

beforeEach(async () => {
  userData = newTestFolder();
  source = await newTestRepository();
  choice = source.folder;
  clock = 1_780_000_000_000;
  // Must come after `userData` and `clock` are set, because registering reads both.
  start();
});

const failure = (code: string, error: string) => ({ ok: false, code, error });

it('connects only folders chosen in the dialog during this run', async () => {
  const add = { path: source.folder, name: 'Mine' };
  const pickFirst = failure(
    'PICK_REQUIRED',
    'Choose the repository folder with the folder picker (repos:pick)',
  );
  expect(await router.request('repos:add', add)).toEqual(pickFirst);
  const picked = (await router.request('repos:pick')) as { repo: { id: string } };
  expect(picked).toMatchObject({ ok: true, repo: { path: source.folder, currentBranch: 'main' } });
  const exists = failure('REPO_EXISTS', 'Repository already configured');
  // The first pick already connected this folder, so choosing it again collides with the stored
  // entry.
  expect(await router.request('repos:pick')).toEqual(exists);

  expect(await router.request('repos:remove', { id: picked.repo.id })).toEqual({ ok: true });
  // Removing a repository leaves its path among the picked ones, so it can be added again in the
  // same run without the dialog.
  expect(await router.request('repos:add', add)).toMatchObject({
    ok: true,
    repo: { name: 'Mine' },
  });
  start();
  expect(await router.request('repos:add', add)).toEqual(pickFirst);
  expect(await router.request('repos:list')).toMatchObject({ repos: [{ name: 'Mine' }] });
});

it('reports each problem with its code', async () => {
  choice = undefined;
  expect(await router.request('repos:pick')).toEqual({ ok: true, canceled: true });
  choice = newTestFolder();
  expect(await router.request('repos:pick')).toEqual(
    failure('NOT_GIT_REPO', 'Selected folder is not a git repository'),
  );
  // The refused pick still recorded the folder, so the answer is not PICK_REQUIRED. The trailing
  // slash makes no difference, because paths are resolved before they are compared.
  expect(await router.request('repos:add', { path: `${choice}/` })).toEqual(
    failure('NOT_GIT_REPO', 'Path is not a git repository'),
  );
  // A deleted folder still counts as picked, so the request gets past that check and fails on the
  // missing path.
  await rm(choice, { recursive: true });
  expect(await router.request('repos:add', { path: choice })).toMatchObject({
    code: 'PATH_NOT_FOUND',
  });
  for (const input of [undefined, {}, { path: '' }, { path: 1 }]) {
    const reply = failure('INVALID_REQUEST', 'Path is required');
    expect(await router.request('repos:add', input)).toEqual(reply);
  }
  for (const channel of ['repos:remove', 'repos:refresh'] as const) {
    expect(await router.request(channel, {})).toEqual(failure('INVALID_REQUEST', 'id required'));
    expect(await router.request(channel, { id: 'x' })).toEqual(
      failure('REPO_NOT_FOUND', 'Repository not found'),
    );
  }
});

it('lists the repositories with their files and languages, even if their folder is gone', async () => {
  await source.write({ 'a.ts': '', 'b.tsx': '', 'notes.MD': '', 'util.h': '', Makefile: '' });
  await source.write({ 'sub/c.py': '' });
  // A directory named like a Go file must count neither as a file nor as a language.
  await mkdir(join(source.folder, 'd.go'));
  const { repo } = (await router.request('repos:pick')) as { repo: { id: string } };
  const { repos } = (await router.request('repos:list')) as { repos: { languages: string[] }[] };
  // Five files lie directly in the folder. `sub/c.py` is one level too deep, and `Makefile` counts
  // as a file but has no extension to name a language.
  expect(repos).toEqual([{ ...repo, fileCount: 5, languages: expect.any(Array) }]);
  // Sorted because the languages come in the order of the directory listing.
  expect(repos[0]?.languages.toSorted()).toEqual(['C/C++', 'Markdown', 'TypeScript']);

  await rm(source.folder, { recursive: true });
  expect(await router.request('repos:list')).toEqual({
    ok: true,
    repos: [{ ...repo, fileCount: 0, languages: [] }],
  });
  expect(await router.request('repos:refresh', { id: repo.id })).toEqual(
    failure('PATH_NOT_FOUND', 'Repository path no longer exists'),
  );
  // 61.999 seconds, which must be rounded down to 61.
  clock += 61_999;
  expect(await router.request('repos:status')).toEqual({
    ok: true,
    health: { status: 'ok', version: '1.2.3', uptime: 61 },
  });
});
