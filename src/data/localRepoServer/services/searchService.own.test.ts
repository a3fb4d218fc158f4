/*
 * Runs the search service against real ripgrep processes and folders on disk. Before each test, a
 * new repository is connected under the id `a`; the tests write files and compare what `grep` or
 * `glob` returns with the expected lines or paths. Two tests swap the program's path with
 * `vi.doMock`, which takes effect because `runRipgrep` imports the package at each call, while the
 * `rgPath` imported here stays the real one.
 */
import { chmod, cp, mkdir, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { rgPath } from '@vscode/ripgrep';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';

import { shellWord } from '../../../shared/shellWord.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { newTestRepository, type TestRepository } from '../../../shared/testRepository.ts';
import { createSearchService, type SearchService } from './searchService.ts';
import { testRepos } from './testRepos.ts';

let repo: TestRepository;
let search: SearchService;

beforeEach(async () => {
  repo = await newTestRepository();
  search = createSearchService(testRepos({ a: repo.folder }));
});

afterEach(() => {
  vi.doUnmock('@vscode/ripgrep');
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

it('finds lines, files and counts, with paths relative to the repository', async () => {
  await repo.write({ 'src/b.ts': 'call(1)\ncall(2)\n', 'a/[id]/blå.ts': 'x\nCALL(3)\n' });
  // A number stands for how many lines must come back, a list for the exact result. `call(1` has
  // an unclosed group, so ripgrep exits with code 2 and `grep` repeats the search literally.
  // `--files` must arrive as a pattern: taken as an option, it would list files instead of finding
  // nothing.
  for (const [options, lines] of [
    [{ pattern: 'call', outputMode: 'content' }, ['src/b.ts:1:call(1)', 'src/b.ts:2:call(2)']],
    [{ pattern: 'call', lineNumbers: false, onlyMatching: true, path: 'src/b.ts' }, 2],
    [{ pattern: 'call', outputMode: 'count', path: 'src/b.ts' }, ['src/b.ts:2']],
    [
      { pattern: 'call', outputMode: 'files_with_matches', caseInsensitive: true, before: 3 },
      ['a/[id]/blå.ts', 'src/b.ts'],
    ],
    [{ pattern: 'CALL', before: 1 }, ['a/[id]/blå.ts-1-x', 'a/[id]/blå.ts:2:CALL(3)']],
    [{ pattern: 'call(1', outputMode: 'content' }, ['src/b.ts:1:call(1)']],
    [{ pattern: 'call\\(1\\).call', multiline: true }, 2],
    [{ pattern: 'call', glob: 'a/**', caseInsensitive: true }, ['a/[id]/blå.ts:2:CALL(3)']],
    [{ pattern: 'call', type: 'py' }, []],
    [{ pattern: '--files' }, []],
    [{ pattern: 'call', repoIds: ['other'] }, []],
  ] as const) {
    const result = await search.grep(options);
    if (typeof lines === 'number') expect(result.lines).toHaveLength(lines);
    else
      expect(result).toEqual({
        lines,
        mode: 'outputMode' in options ? options.outputMode : undefined,
      });
  }
});

it('finds text that isn’t a valid regular expression, with line breaks written either way', async () => {
  await repo.write({ 'a.ts': 'log("a\\n");\ncall(\n  1);\n' });
  // The first pattern holds a backslash and an `n`, which ripgrep rejects unless it searches
  // across lines, so the literal retry finds those two characters. The second holds a real line
  // break, for which the retry turns on `multiline`. The default engine has no lookbehind either,
  // and the literal text isn't in the file.
  for (const [pattern, lines] of [
    [String.raw`a\n"`, [String.raw`a.ts:1:log("a\n");`]],
    ['call(\n  1', ['a.ts:2:call(', 'a.ts:3:  1);']],
    ['(?<=x)call', []],
  ] as const) {
    expect((await search.grep({ pattern })).lines).toEqual(lines);
  }
});

// The package reports a path in `app.asar`, but the program is only in `app.asar.unpacked`. The
// search works because `runRipgrep` passes the path through `unpackedPath`.
it('starts the program next to a packaged app’s archive', async () => {
  const app = newTestFolder();
  await cp(rgPath, join(app, 'app.asar.unpacked/rg'));
  vi.doMock('@vscode/ripgrep', () => ({ rgPath: join(app, 'app.asar/rg') }));
  await repo.write({ 'a.ts': 'word\n' });
  expect((await search.grep({ pattern: 'word' })).lines).toEqual(['a.ts:1:word']);
});

it('never shows the contents of secret files, in any letter case', async () => {
  const secrets = ['.env', '.ENV.local', 'a.Pem', 'keys/ID_rsa', 'sub/.env', '.git/config'];
  await repo.write(Object.fromEntries(secrets.map((path) => [path, 'SECRET\n'])));
  await repo.write({ 'open.txt': 'SECRET\n' });
  await symlink('.env', join(repo.folder, 'notes.txt'));
  const only = ['open.txt'];
  expect((await search.grep({ pattern: 'SECRET' })).lines).toEqual(['open.txt:1:SECRET']);
  // In ripgrep, a later glob overrides an earlier one, so a pattern that names a secret file
  // mustn't bring it back.
  for (const glob of [undefined, '*', '**/.*', '.*/**', '*.Pem', '.ENV*', ...secrets]) {
    const { lines } = await search.grep({
      pattern: 'SECRET',
      glob,
      outputMode: 'files_with_matches',
    });
    // This reads the other way round: `only` must contain everything that was found. An empty
    // result passes, a secret path doesn't.
    expect(only).toEqual(expect.arrayContaining([...lines]));
    const { files } = await search.glob({ pattern: glob ?? '**' });
    expect(only).toEqual(expect.arrayContaining(files.map((file) => file.path)));
  }
  // Naming a secret path is an error, not an empty result. `notes.txt` counts as one because it
  // links to `.env`.
  for (const path of [...secrets, 'notes.txt', '.git']) {
    const refused = { code: 'SECRET_FILE_BLOCKED' };
    await expect(search.grep({ pattern: 'SECRET', path })).rejects.toMatchObject(refused);
    await expect(search.glob({ pattern: '*', path })).rejects.toMatchObject(refused);
  }
  await expect(search.grep({ pattern: 'x', path: '../x' })).rejects.toMatchObject({
    code: 'PATH_OUTSIDE_REPO',
  });
});

it('stops at 2,000 lines, cuts very long ones, and says why it can’t search', async () => {
  await repo.write({ 'many.txt': 'line\n'.repeat(2_500) });
  // At the 2,000th line `onLine` returns false, and the lines so far are the result.
  expect((await search.grep({ pattern: 'line' })).lines).toHaveLength(2_000);
  await repo.write({ 'long.txt': `long${'x'.repeat(20_000_000)}\nlong\n` });
  const long = await search.grep({ pattern: 'long', path: 'long.txt' });
  expect(long.lines).toEqual([expect.stringMatching(/^long.txt:1:longx/), 'long.txt:2:long']);
  expect(long.lines[0]?.length).toBeLessThan(5_000);
  // The first two fail with code 2, so `grep` tries them again literally, and the error of the
  // second run reaches the caller.
  for (const [options, message] of [
    [
      { pattern: 'x', type: 'nope' },
      'ripgrep exited with code 2: rg: unrecognized file type: nope',
    ],
    [{ pattern: 'x', glob: '[' }, 'error parsing glob'],
    [{ pattern: 'x', path: 'gone' }, 'Path not found'],
  ] as const) {
    await expect(search.grep(options)).rejects.toThrow(message);
  }
});

it('searches everything that it may read, whatever the engineer’s own ripgrep settings', async () => {
  await repo.write({
    'open/a.txt': 'word',
    'locked/b.txt': 'word',
    ripgreprc: '--pre=cat\n--files',
  });
  // With these settings, ripgrep would list file names instead of searching; `--no-config` makes
  // it ignore them.
  vi.stubEnv('RIPGREP_CONFIG_PATH', join(repo.folder, 'ripgreprc'));
  const locked = join(repo.folder, 'locked');
  await chmod(locked, 0);
  onTestFinished(() => chmod(locked, 0o755));
  if (process.getuid?.() === 0) {
    // Root may read everything. In some containers there is nobody else, but it can do without that right.
    const program = join(newTestFolder(), 'rg');
    // Root regains capabilities from the inheritable and bounding sets when it starts a program,
    // so both are emptied. Then the folder's mode 0 applies to root too.
    const start = `exec setpriv --inh-caps=-all --bounding-set=-all ${shellWord(rgPath)} "$@"`;
    await writeFile(program, `#!/bin/sh\n${start}\n`, { mode: 0o700 });
    vi.doMock('@vscode/ripgrep', () => ({ rgPath: program }));
  }
  expect((await search.grep({ pattern: 'word' })).lines).toEqual(['open/a.txt:1:word']);
  // The locked folder makes ripgrep exit with code 2 although it searched the rest. As
  // `--no-messages` keeps stderr empty, `runRipgrep` returns its lines, here none, instead of
  // throwing.
  expect((await search.grep({ pattern: 'nothing' })).lines).toEqual([]);
  expect((await search.glob({ pattern: '*.txt' })).files).toMatchObject([{ path: 'open/a.txt' }]);
});

it('finds files by name in all repositories, newest first', async () => {
  const other = newTestFolder();
  await repo.write({ 'src/a.ts': '', 'src/b.ts': '', 'node_modules/c.ts': '', 'dist/d.ts': '' });
  await mkdir(join(other, 'src'));
  await writeFile(join(other, 'src/a.ts'), '');
  await utimes(join(repo.folder, 'src/a.ts'), 1, 30);
  await utimes(join(repo.folder, 'src/b.ts'), 1, 10);
  await utimes(join(other, 'src/a.ts'), 1, 20);
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const gone = newTestFolder();
  await rm(gone, { recursive: true });
  search = createSearchService(testRepos({ a: repo.folder, gone, b: other }));

  // `utimes` takes seconds, so 30 becomes 30,000 ms. The order goes by time across repositories,
  // and the deleted folder is only logged because others had hits.
  expect(await search.glob({ pattern: '*.ts' })).toEqual({
    files: [
      { repoId: 'a', repoName: 'name of a', path: 'src/a.ts', mtimeMs: 30_000 },
      { repoId: 'b', repoName: 'name of b', path: 'src/a.ts', mtimeMs: 20_000 },
      { repoId: 'a', repoName: 'name of a', path: 'src/b.ts', mtimeMs: 10_000 },
    ],
    totalFiles: 3,
    truncated: false,
  });
  expect(log.mock.calls).toMatchObject([
    ['Error globbing files in name of gone:', expect.any(String)],
  ]);
  // Without hits, the failure is thrown, since the files may be in `gone`.
  await expect(search.glob({ pattern: '*.js' })).rejects.toThrow(
    /^Can't search name of gone: .*moved or deleted/,
  );
  // `dist` exists in `a` but not in `b`, which is enough for an empty result. `lib` is missing in
  // 2 of 2, so that is an error.
  const inOthers = { pattern: '*.js', repoIds: ['a', 'b'] };
  expect((await search.glob({ ...inOthers, path: 'dist' })).files).toEqual([]);
  await expect(search.glob({ ...inOthers, path: 'lib' })).rejects.toThrow('Path not found');
  await expect(search.glob({ ...inOthers, pattern: '[' })).rejects.toThrow('error parsing glob');
  // The cut to one file comes after all hits are counted and sorted, so the order of `repoIds` has
  // no influence.
  expect(await search.glob({ pattern: '*.ts', maxResults: 1, repoIds: ['b', 'a'] })).toMatchObject({
    files: [{ repoId: 'a', path: 'src/a.ts' }],
    totalFiles: 3,
    truncated: true,
  });
});
