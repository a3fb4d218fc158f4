import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, it } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { assertNotSecret, isSecretRepoPath, resolveWithinRepo } from './repoPathGuard.ts';

let folder: string;
let repo: string;

beforeEach(async () => {
  folder = newTestFolder();
  repo = join(folder, 'repo');
  await mkdir(join(repo, 'src'), { recursive: true });
  await mkdir(join(folder, 'repo-other', 'sub'), { recursive: true });
  await writeFile(join(repo, '.env'), 'KEY=1');
  for (const [link, target] of [
    ['docs', '../repo-other'],
    ['later', '../repo-other/not-yet'],
    ['deep', '../repo-other/sub'],
    ['around', 'deep/../not-yet'],
    ['notes.txt', '.env'],
    ['source', 'src'],
    ['circle', 'gone/../circle'],
  ] as const) {
    await symlink(target, join(repo, link));
  }
  await symlink(repo, join(folder, 'way-in'));
});

it('resolves paths inside the repository, even through links and where nothing exists yet', async () => {
  for (const [path, relPath, realRelPath] of [
    [undefined, '.', '.'],
    ['', '.', '.'],
    ['  ', '.', '.'],
    ['.', '.', '.'],
    ['src/../README.md', 'README.md', 'README.md'],
    ['a/b/c.ts', 'a/b/c.ts', 'a/b/c.ts'],
    ['source/new.ts', 'source/new.ts', 'src/new.ts'],
    ['..hidden', '..hidden', '..hidden'],
  ] as const) {
    for (const root of [repo, `${repo}/`, join(folder, 'way-in')]) {
      expect(await resolveWithinRepo(root, path)).toMatchObject({ relPath, realRelPath });
    }
  }
});

it('refuses paths that lead out of it, by their text or through a link', async () => {
  for (const path of [
    '/etc/hosts',
    'src/../../other',
    '../repo-other/x',
    'a\0b',
    'docs',
    'docs/a.md',
    'docs/new/not-yet.md',
    'later',
    'later/x',
    // Next to the target of the link "deep", not next to the link itself.
    'around',
  ]) {
    await expect(resolveWithinRepo(repo, path), path).rejects.toMatchObject({
      code: 'PATH_OUTSIDE_REPO',
      message: expect.stringMatching(/^path must be inside the repository \(got ".*"\) — pass/),
    });
  }
  await expect(resolveWithinRepo(repo, 'a\0b')).rejects.toThrow('(got "a\\\\0b")');
  await expect(resolveWithinRepo(repo, 'circle')).rejects.toThrow('ENOENT');
  await expect(resolveWithinRepo(join(folder, 'gone'), 'x')).rejects.toThrow('ENOENT');
});

it('recognises secret files in any letter case, and links to them', async () => {
  for (const path of [
    '.env',
    'config/.env.local',
    '.envrc',
    '.ENV',
    'a\\.env',
    '.git',
    '.git/config',
    'sub/.GIT/HEAD',
    'certs/server.PEM',
    'a.Pem',
    'id_rsa',
    'id_rsa.pub',
    'keys/id_ed25519_work',
    'ID_ECDSA',
  ]) {
    expect(isSecretRepoPath(path), path).toBe(true);
  }
  for (const path of [
    '.',
    '',
    '.env.example',
    'docs/.env.example',
    '.github/workflows/ci.yml',
    '.gitignore',
    'my_id_rsa',
    'env.ts',
    'pem/readme.md',
  ]) {
    expect(isSecretRepoPath(path), path).toBe(false);
  }
  const link = await resolveWithinRepo(repo, 'notes.txt');
  expect(() => assertNotSecret(link, 'notes.txt')).toThrow(
    'secret-bearing file is blocked: "notes.txt" — .env*, .git/, *.pem and SSH keys',
  );
});
