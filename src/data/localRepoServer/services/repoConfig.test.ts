import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, it, vi } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { newTestRepository, type TestRepository } from '../../../shared/testRepository.ts';
import { redactRemoteUrl } from './remoteUrl.ts';
import { createRepoConfigService, DEFAULT_SETTINGS, extractRepoName } from './repoConfig.ts';

let file: string;
let source: TestRepository;

beforeEach(async () => {
  file = join(newTestFolder(), 'data', 'repos.json');
  source = await newTestRepository();
});

const stored = async () => JSON.parse(await readFile(file, 'utf8')) as { repos: unknown[] };

it('connects, refreshes and removes repositories, and keeps them for the next start', async () => {
  await source.git('remote', 'add', 'origin', 'https://zarn:token@git.example/org/ledger-api.git');
  const repos = createRepoConfigService(file);
  expect(await repos.listRepos()).toEqual([]);
  expect(await readFile(file, 'utf8')).toBe(
    JSON.stringify({ repos: [], settings: DEFAULT_SETTINGS }, null, 2),
  );

  const repo = await repos.addRepo(source.folder);
  expect(repo).toEqual({
    id: expect.stringMatching(/^[0-9a-f-]{36}$/),
    name: 'ledger-api',
    path: source.folder,
    remote: 'https://git.example/org/ledger-api.git',
    currentBranch: 'main',
    addedAt: expect.any(String),
  });
  await source.git('remote', 'remove', 'origin');
  await source.git('switch', '-q', '-c', 'topic');
  const refreshed = { ...repo, currentBranch: 'topic', lastModified: expect.any(String) };
  expect(await repos.refreshRepo(repo.id)).toEqual(refreshed);

  const next = createRepoConfigService(file);
  expect(await next.getRepo(repo.id)).toEqual(refreshed);
  await rm(source.folder, { recursive: true });
  await expect(next.refreshRepo(repo.id)).rejects.toThrow('Repository path no longer exists');
  expect([await next.removeRepo('other'), await next.removeRepo(repo.id)]).toEqual([false, true]);
  expect([await next.refreshRepo(repo.id), (await stored()).repos]).toEqual([undefined, []]);
});

it('refuses folders that can’t be connected, even if the same one is requested twice at the same time', async () => {
  const repos = createRepoConfigService(file);
  const folder = newTestFolder();
  await writeFile(join(folder, 'file'), '');
  await expect(repos.addRepo(join(folder, 'gone'))).rejects.toThrow(
    `Path does not exist: ${join(folder, 'gone')}`,
  );
  await expect(repos.addRepo(join(folder, 'file'))).rejects.toThrow('Path is not a directory');
  await expect(repos.addRepo(folder)).rejects.toThrow('Path is not a git repository');

  const twice = await Promise.allSettled([
    repos.addRepo(source.folder, 'Mine'),
    repos.addRepo(source.folder),
  ]);
  expect(twice).toMatchObject([
    { status: 'fulfilled', value: { name: 'Mine' } },
    { reason: new Error('Repository already configured') },
  ]);
  expect((await stored()).repos).toHaveLength(1);
});

it('sets a damaged list aside', async () => {
  const log = vi.spyOn(console, 'warn').mockReturnValue();
  const damaged = '{"repos":[{"id":"1","name":';
  await mkdir(join(file, '..'));
  await writeFile(file, damaged);
  const repos = createRepoConfigService(file);
  expect(await repos.listRepos()).toEqual([]);
  expect(await readFile(file, 'utf8')).toBe(damaged);
  await repos.addRepo(source.folder);
  expect(await readFile(`${file}.damaged`, 'utf8')).toBe(damaged);
  expect(await readdir(join(file, '..'))).toHaveLength(2);
  log.mockRestore();
});

it('removes credentials from older lists immediately', async () => {
  const repo = { id: '1', name: 'a', path: '/a', remote: 'https://token@git.example/a' };
  await mkdir(join(file, '..'));
  await writeFile(file, JSON.stringify({ settings: DEFAULT_SETTINGS, repos: [repo] }));
  const clean = { ...repo, remote: 'https://git.example/a' };
  expect(await createRepoConfigService(file).listRepos()).toEqual([clean]);
  expect((await stored()).repos).toEqual([clean]);
});

it('confines paths to their repository', async () => {
  const repos = createRepoConfigService(file);
  const { id } = await repos.addRepo(source.folder);
  expect(await repos.validatePath(id, 'src')).toMatchObject({ valid: true });
  expect(await repos.validatePath(id, '../x')).toEqual({
    valid: false,
    error: expect.stringMatching(/^path must be inside the repository/),
  });
  expect(await repos.validatePath('other', 'src')).toEqual({
    valid: false,
    error: 'Repository not found',
  });
});

it('redacts remotes and derives names from them', () => {
  for (const [remote, redacted] of [
    [undefined, undefined],
    ['', ''],
    ['HTTPS://User:Pass@Git.Example:443', 'https://git.example/'],
    ['https://token@git.example/a.git', 'https://git.example/a.git'],
    ['ssh://git:secret@git.example/a.git', 'ssh://git@git.example/a.git'],
    ['git@git.example:org/a.git', 'git@git.example:org/a.git'],
    ['/srv/git/a@b', '/srv/git/a@b'],
    ['https://u:p@x@git.example:port/a@b', 'https://git.example:port/a@b'],
  ] as const) {
    expect(redactRemoteUrl(remote)).toBe(redacted);
  }
  for (const [folder, remote, name] of [
    ['/dev/work/api/', undefined, 'api'],
    ['/dev/api', 'https://git.example/org/ledger-api.git', 'ledger-api'],
    ['/dev/api', 'git@git.example:ledger.git', 'api'],
    ['/dev/api', 'https://git.example/org/', 'api'],
    ['/dev/api', 'https://git.example/org/b%C3%A5t', 'api'],
    ['/dev/api', 'https://git.example/.git', '.git'],
  ] as const) {
    expect(extractRepoName(folder, remote)).toBe(name);
  }
});
