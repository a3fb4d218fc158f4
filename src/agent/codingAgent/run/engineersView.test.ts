import { realpathSync } from 'node:fs';
import { mkdir, symlink } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';

import { beforeAll, expect, test } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { copyFolder } from '../sandbox/runFolders.ts';
import { engineersView } from './engineersView.ts';

const home = realpathSync(homedir());
const worktree = join(home, 'Kelvo/coding/worktrees/shop/x');
const copy = copyFolder(home, worktree);
const view = engineersView(worktree);

beforeAll(() => mkdir(worktree, { recursive: true }));

test('the engineer reads the worktree’s path, however the copy’s is written', () => {
  const places = copy.replace(home, '');
  const engineers = worktree.replace(home, '');
  for (const before of ['~', '$HOME', '/private/var/home', 'file:///Users/%C3%A5se', '../../..']) {
    const texts = { steps: [`cd ${before}${places}/src`], ok: true };
    expect(view.forEngineer(texts)).toEqual({ steps: [`cd ${before}${engineers}/src`], ok: true });
  }
  for (const slash of ['%2F', String.raw`\/`]) {
    const written = (path: string) => JSON.stringify(path).replaceAll('/', slash);
    expect(view.forEngineer(written(copy))).toBe(written(worktree));
  }
});

test('a link to the worktree is the path that the engineer uses', async () => {
  const link = join(newTestFolder(), 'x');
  await symlink(worktree, link);
  expect(engineersView(link).forEngineer(`in ${copy}.`)).toBe(`in ${link}.`);
});

test('the agent reads the copy’s path, and no other worktree’s changes', () => {
  const [own, others] = [worktree, worktree.replace(home, '~')].map((path) => [
    `See ${path}/a and ${path}.`,
    `See ${path}-2/a and ${path}.old`,
  ]) as [string[], string[]];
  expect([own[0], others[0]].map((text) => view.forAgent(text!))).toEqual(
    Array(2).fill(`See ${copy}/a and ${copy}.`),
  );
  expect(view.forAgent(own[1]!)).toBe(own[1]);
});

test('a login disappears from an address, and nothing from ordinary text', () => {
  const token = 'ghp_abcdefghijklmnop1234';
  const logins = {
    'https://me:a-token@git.example/x.git (push)': 'https://me:***@git.example/x.git (push)',
    [`url = https://${token}@git.example`]: 'url = https://***@git.example',
    'postgres://shop:p4ss,w%40rd@db/shop': 'postgres://shop:***@db/shop',
    [String.raw`"https:\/\/me:pass@git.example"`]: String.raw`"https:\/\/me:***@git.example"`,
    'echo http://me:x;touch$IFS$9hidden;@git.example': 'echo http://me:***;***;@git.example',
    '{"query":"https://me:pas…': '{"query":"https://me:***…',
  };
  for (const [text, shown] of Object.entries(logins)) expect(view.forEngineer(text)).toBe(shown);
  const ordinary = [
    '{"site":"https://a.example:80","mail":"x@b.example","next":"http://b.example"}',
    "{url:'http://localhost:3000',mail:'x@b.example'}",
    'https://cdn.example/npm/@scope/pkg@1.2 https://medium.example/@me',
    'git@git.example:shop.git ssh://git@git.example/shop.git https://aase@git.example/shop.git',
    'curl http://localhost:$PORT',
  ];
  expect(view.forEngineer(ordinary)).toEqual(ordinary);
});
