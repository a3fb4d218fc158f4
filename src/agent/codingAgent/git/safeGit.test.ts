/*
 * Runs git through `runSafeGit` in real repositories whose settings, hooks or files would start
 * programs. What such a program leaves behind, or would clear away, shows whether it ran, so the
 * tests look in the folders and not only at git's output. The last tests check the arguments, the
 * variables and the error messages.
 */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { chmod, mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { childEnvironment } from '../../../shared/childEnvironment.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { newTestRepository } from '../../../shared/testRepository.ts';
import { fillCheckout } from './newCheckout.ts';
import { hardenGitArgs, runSafeGit, safeGitEnv } from './safeGit.ts';

/**
 * These are options of git itself and not of `commit`, so they have to come before the subcommand.
 */
const identity = ['-c', 'user.name=Åse Berg', '-c', 'user.email=aase@example.com'];

test('no program that a repository names is run', async () => {
  const { folder, git, write, commit } = await newTestRepository();
  const marks = newTestFolder();
  // The script passes its input on, so a clean filter that ran would succeed without changing the
  // content. Only the mark would tell.
  const marker = async (name: string) => {
    const path = join(marks, `${name}.sh`);
    await writeFile(path, `#!/bin/sh\ntouch '${marks}/${name}.ran'\ncat\n`);
    await chmod(path, 0o700);
    return path;
  };
  // This commit comes before the settings and hooks, so it can't leave a mark.
  await commit('first', { 'a.txt': 'a\n', 'b.txt': 'b\n', 'c.txt': 'c\n' });
  const config: Record<string, string> = {
    'core.fsmonitor': await marker('fsmonitor'),
    'diff.external': await marker('external'),
    'diff.own.command': await marker('command'),
    'diff.own.textconv': await marker('textconv'),
    'filter.plain.clean': await marker('clean'),
    'filter.a.b.process': await marker('process'),
    'filter.x=y.clean': await marker('cleanEquals'),
    'commit.gpgsign': 'true',
    'gpg.program': await marker('gpg'),
  };
  for (const [key, value] of Object.entries(config)) await git('config', key, value);
  await mkdir(join(folder, '.git/hooks'), { recursive: true });
  for (const hook of ['pre-commit', 'post-commit', 'commit-msg', 'post-checkout']) {
    await writeFile(join(folder, '.git/hooks', hook), `#!/bin/sh\ntouch '${marks}/${hook}.ran'\n`);
    // Git ignores hooks that can't be executed, so without this the test would prove nothing about
    // them.
    await chmod(join(folder, '.git/hooks', hook), 0o700);
  }
  // Two of the names are difficult. `a.b` contains the dot that also separates the parts of a key,
  // and `-c filter.x=y.clean=` would set `filter.x`, because git splits there at the first equals
  // sign.
  const attributes = 'a.txt diff=own filter=plain\nb.txt filter=a.b\nc.txt filter=x=y\n';
  await write({ '.gitattributes': attributes, 'a.txt': 'A', 'b.txt': 'B', 'c.txt': 'C' });

  // The content is checked too, since a diff that printed nothing would leave no mark either.
  expect(await runSafeGit(folder, ['diff', 'HEAD', '--', 'a.txt'])).toContain('\n+A');
  await runSafeGit(folder, ['add', '-A']);
  await runSafeGit(folder, [...identity, 'commit', '-qm', 'second']);
  expect(await runSafeGit(folder, ['log', '-p', '-1'])).toContain('+A');
  const tree = join(newTestFolder(), 'tree');
  // Adding a worktree is what would start the `post-checkout` hook.
  await fillCheckout(folder, ['worktree', 'add', '-q', tree], tree);
  expect((await readdir(marks)).filter((name) => name.endsWith('.ran'))).toEqual([]);
});

test('a repository made from a project’s own files isn’t mistaken for the project’s repository', async () => {
  const { folder, git, write, commit } = await newTestRepository();
  await commit('first', { 'a.txt': 'a\n' });
  const mark = join(newTestFolder(), 'ran');
  await git('clone', '-q', '--bare', '.', 'bare');
  // Git takes a folder for a repository if it has these three, so now the project's root looks
  // like one.
  for (const name of ['HEAD', 'objects', 'refs']) {
    await rename(join(folder, 'bare', name), join(folder, name));
  }
  // Git fetches objects that such a repository lacks, using the program that it names.
  await write({
    config: `[core]\nrepositoryformatversion = 1\nbare = false\nworktree = ..\n[extensions]\npartialClone = o\n[remote "o"]\nurl = ${folder}/bare\npromisor = true\nuploadpack = touch ${mark};\n`,
  });
  // Without its HEAD, `.git` is no longer a repository, and git goes on to consider the root
  // itself.
  await rm(join(folder, '.git/HEAD'));
  // No object has this name, so reading it would make git fetch it from the remote `o`, and so run
  // `uploadpack`.
  const missing = '1'.repeat(40);
  for (const args of [
    ['add', '-A'],
    ['cat-file', '-p', missing],
  ]) {
    await expect(runSafeGit(folder, args)).rejects.toThrow(/bare repository/);
  }
  expect(existsSync(mark)).toBe(false);
});

test('a commit doesn’t start git’s maintenance', async () => {
  const { folder, git, write } = await newTestRepository();
  // With a limit of 1, two counted objects are enough to start the maintenance after a commit.
  await git('config', 'gc.auto', '1');
  // Maintenance in the background might not be done when the objects are counted below.
  await git('config', 'gc.autoDetach', 'false');
  // Git counts the objects whose names begin with 17, and assumes that they are a 256th of all objects.
  const isCounted = (text: string) =>
    createHash('sha1').update(`blob ${text.length}\0${text}`).digest('hex').startsWith('17');
  // About one in 256 passes, so some 20 of the 5,000 texts, which is far above the limit.
  const texts = Array.from({ length: 5_000 }, (_, index) => `${index}`).filter(isCounted);
  await write(Object.fromEntries(texts.map((text) => [text, text])));
  await runSafeGit(folder, ['add', '-A']);
  await runSafeGit(folder, [...identity, 'commit', '-qm', 'first']);
  // The commit's own name may begin with 17 too.
  const left = await readdir(join(folder, '.git/objects/17'));
  // Maintenance would move the objects into a pack and delete their own files, so fewer would be
  // left.
  expect(left.length).toBeGreaterThanOrEqual(texts.length);
});

// In the first case, `commit` is also the value of `-C`, and `log` is part of another value, so
// neither may be taken for the subcommand. The last case has no subcommand, but the settings still
// come before its arguments.
test.each([
  [['-C', 'commit', '-c', 'user.name=log', 'commit', '-q'], 'commit --no-verify -q'],
  [['log', '--oneline'], 'log --no-ext-diff --no-textconv --ignore-submodules=dirty'],
  [['-C', 'x', 'rev-parse', 'HEAD'], '-C x rev-parse HEAD'],
  [['--no-pager'], 'log.showSignature=false --no-pager'],
])('adds switches after the subcommand: %j', (args, expected) => {
  expect(hardenGitArgs(args).join(' ')).toContain(expected);
});

test('git gets no keys, and no variables that lead it elsewhere', () => {
  const own = {
    // An empty entry stands for the folder in which git works.
    PATH: ':./bin:/bin:node_modules/.bin:',
    LC_TIME: 'nb',
    // What they ignore is there.
    XDG_CONFIG_HOME: '/c',
    GIT_DIR: '/x',
    SSH_AUTH_SOCK: '/s',
    OPENAI_API_KEY: 'k',
  };
  // `GIT_INDEX_FILE` is kept because the caller passes it on purpose, while `GIT_DIR` from the
  // surroundings is dropped.
  const env = safeGitEnv(own, { GIT_INDEX_FILE: '/i' });
  expect([env['PATH'], childEnvironment(own)['PATH']]).toEqual(['/bin', '/bin']);
  // The pattern leaves out git's variables for settings, attributes, terminal, pager and editor.
  // `LANGUAGE` isn't in `own`, so `safeGitEnv` adds it.
  expect(Object.keys(env).filter((name) => !/^GIT_(CONFIG|ATTR|TERM|PAGER|ED)/.test(name))).toEqual(
    ['PATH', 'LC_TIME', 'XDG_CONFIG_HOME', 'LANGUAGE', 'GIT_INDEX_FILE'],
  );
});

test('errors contain git’s own message', async () => {
  const ask = runSafeGit(newTestFolder(), ['rev-parse', 'HEAD']);
  await expect(ask).rejects.toThrow(/not a git repository/);
});
