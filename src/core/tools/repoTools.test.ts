/*
 * Runs the repository tools against real git repositories made for each test, through the same
 * services that agents get. `connect` commits the given files and registers each repository, and
 * the tests then compare the exact texts, counts and error codes that a model would receive. Those
 * texts tell the model what to call next, so their wording is part of what is tested.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { createDefaultRepositories } from '../../data/localRepoServer/repositories.ts';
import { parseJson } from '../../shared/input.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { newTestRepository } from '../../shared/testRepository.ts';
import { createRepoServices } from './localRepoServices.ts';
import { gitLogImpl, globImpl, grepImpl, listRepositoriesImpl, readFileImpl } from './repoTools.ts';

/** Connects the tools' services to real repositories, in the order of their files. */
async function connect(...contents: readonly Readonly<Record<string, string>>[]) {
  // Every call starts from a new folder, so repositories connected by one test are not listed in
  // another.
  const repositories = createDefaultRepositories(newTestFolder());
  const connected = [];
  // One after the other rather than in parallel, so that repo0 is connected before repo1. The
  // expected lists of choices depend on that order.
  for (const [index, files] of contents.entries()) {
    const repository = await newTestRepository();
    await repository.commit('First commit', files);
    const { id } = await repositories.repoConfigService.addRepo(repository.folder, `repo${index}`);
    connected.push({ id, repository });
  }
  return { services: createRepoServices(repositories), connected };
}

/**
 * Counts from 1, as line numbers do, and adds no line break at the end: numbered(30, …) is a file
 * of exactly 30 lines.
 */
const numbered = (count: number, line: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => line(index + 1)).join('\n');

test('the only connected repository needs no id; if there are several, they are listed to choose from', async () => {
  const one = await connect({ 'src/retry.ts': 'export const RETRIES = 2;\n' });
  // Without an output mode a search lists files, so resultCount is the number of files here, not
  // of matches.
  expect(await grepImpl({ pattern: 'RETRIES' }, one.services)).toEqual({
    ok: true,
    resultCount: 1,
    text: 'Files with matches (1):\nsrc/retry.ts',
  });
  const { services, connected } = await connect({ a: 'x' }, { a: 'x' });
  const [first, second] = connected.map(({ id }) => id);
  const choices = `${first} (repo0), ${second} (repo1)`;
  // An empty id is treated as none at all: the answer asks for an id instead of calling the given
  // one unknown.
  expect(await readFileImpl({ path: 'a', repoId: '' }, services)).toEqual({
    ok: false,
    errorCode: 'REPO_ID_REQUIRED',
    text: `Several repositories are connected — retry with a repoId: ${choices}`,
  });
  // A name isn't an id. Without this check, a search would say that the code doesn't exist.
  const steer = {
    ok: false,
    errorCode: 'REPO_ID_REQUIRED',
    text: `No connected repository has id "repo1" — repoId is an opaque id, not a repo name. Retry with one of: ${choices}. For a JIRA ticket use search_jira, and for a Confluence page use search_confluence — read_file only reads files inside a connected git repository.`,
  };
  // The name "repo1" is passed where an id belongs. All three tools must give the same answer,
  // whatever their services do with an unknown id.
  expect(await grepImpl({ pattern: 'x', repoId: 'repo1' }, services)).toEqual(steer);
  expect(await readFileImpl({ path: 'a', repoId: 'repo1' }, services)).toEqual(steer);
  expect(await gitLogImpl({ repoId: 'repo1' }, services)).toEqual(steer);

  const none = { ok: false, errorCode: 'NOT_FOUND', text: 'No repositories are connected.' };
  const { services: empty } = await connect();
  expect(await gitLogImpl({}, empty)).toEqual(none);
  // With nothing connected, an unknown id must not lead to an empty list of ids to choose from.
  expect(await grepImpl({ pattern: 'x', repoId: 'gone' }, empty)).toEqual(none);
  expect(await listRepositoriesImpl(undefined)).toMatchObject({
    errorCode: 'REPO_SERVICES_UNAVAILABLE',
  });
});

test('a search returns pages that say where the next one starts', async () => {
  // Two hits in each of 60 files keep the number of files apart from the number of matches. The
  // padded names sort in numerical order, so f49.ts ends the first page and f50.ts starts the
  // second.
  const files = Object.fromEntries(
    Array.from({ length: 60 }, (_, index) => [`f${String(index).padStart(2, '0')}.ts`, 'hit\nhit']),
  );
  const { services } = await connect(files);
  const first = await grepImpl({ pattern: 'hit' }, services);
  expect(first.resultCount).toBe(50);
  expect(first.text).toMatch(/^Files with matches \(60\+\):\nf00\.ts\n/);
  expect(first.text).toMatch(
    /\nf49\.ts\n\[10 more — call grep again with offset=50 \(or a narrower pattern\/glob\/path\)\]$/,
  );
  const rest = await grepImpl({ pattern: 'hit', offset: 50, output_mode: 'count' }, services);
  expect(rest.text).toMatch(/^Match counts per file \(60 file\(s\)\):\nf50\.ts:2\n/);
  // The heading and the 10 remaining files, with no notice after them.
  expect(rest.text.split('\n')).toHaveLength(11);
  const content = { pattern: 'HIT', output_mode: 'content', '-i': true, path: 'f07.ts' };
  expect((await grepImpl({ ...content, head_limit: 1 }, services)).text).toBe(
    'Matching lines (1 shown, more available):\nf07.ts:1:hit\n[1 more — call grep again with offset=1 (or a narrower pattern/glob/path)]',
  );
  // Only the value true turns a switch on. "yes" is ignored, the search stays case-sensitive, and
  // "HIT" finds nothing.
  expect((await grepImpl({ ...content, '-i': 'yes' }, services)).text).toBe(
    'No matches for /HIT/ in f07.ts.',
  );
  // The pattern holds a backslash and an "n", not a line break, which is the case that the hint is
  // for.
  expect((await grepImpl({ pattern: String.raw`hit\nmiss` }, services)).text).toBe(
    String.raw`No matches for /hit\nmiss/. A pattern that spans lines needs multiline.`,
  );
});

test('files from several repositories are distinguished by name', async () => {
  const { services } = await connect({ 'a.json': '1', 'b.md': '' }, { 'a.json': '2' });
  const both = await globImpl({ pattern: '*.json' }, services);
  // Sorted because the test doesn't control which of the two files is newer. The heading stays
  // first, since capitals sort before lower-case letters.
  expect(both.text.split('\n').toSorted()).toEqual([
    'Files matching *.json (2, newest first):',
    'repo0: a.json',
    'repo1: a.json',
  ]);
  // A maximum of 0 counts as not given. Only repo0 has such a file, so its name is left out.
  expect((await globImpl({ pattern: '*.md', maxResults: 0 }, services)).text).toBe(
    'Files matching *.md (1, newest first):\nb.md',
  );
  const one = await globImpl({ pattern: '*.json', maxResults: 1 }, services);
  expect(one.text).toMatch(
    /^Files matching \*\.json \(1 of 2\+, newest first\):\n.+\n\[More matches than shown/,
  );
  expect(await globImpl({ pattern: '*.py' }, services)).toMatchObject({
    ok: true,
    text: 'No files matching *.py.',
  });
});

test('a file is returned with line numbers, in slices or as much as fits', async () => {
  // One file for slices, one with too many lines to fit, and one whose single line is too long by
  // itself.
  const { services } = await connect({
    'src/a.ts': numbered(30, (line) => `line ${line}`),
    'long.txt': numbered(2000, (line) => `entry ${line}`),
    'min.js': 'x'.repeat(13_000),
  });
  const read = (input: object) => readFileImpl({ path: 'src/a.ts', ...input }, services);
  expect(await read({ offset: 10, limit: 2 })).toEqual({
    ok: true,
    resultCount: 2,
    text: 'src/a.ts (lines 10-11 of 30, typescript):\n    10\tline 10\n    11\tline 11',
  });
  expect((await read({ offset: 29 })).resultCount).toBe(2);
  // An end of 0 would read the whole file, and a start past the end a line that doesn't exist.
  for (const slice of [{ limit: 0 }, { offset: 31 }, { offset: 500, limit: 5 }]) {
    const { text, resultCount } = await read(slice);
    expect(resultCount).toBe(0);
    expect(text).toContain('src/a.ts has 30 lines');
    // A tab follows every line number, so a text without one shows no line of the file.
    expect(text).not.toContain('\t');
  }

  const { text } = await read({ path: 'long.txt' });
  const lines = text.split('\n');
  expect(lines.at(-1)).toBe(
    '[Output truncated at 12000 chars (file has 2000 lines). Read a specific slice with offset/limit.]',
  );
  // The heading and the notice aren't numbered, so the last number shown is the count of lines
  // less two. Checking it proves that no line is missing or cut in half.
  const last = lines.length - 2;
  expect(lines.at(-2)).toBe(`${String(last).padStart(6)}\tentry ${last}`);
  // One more line would take at most 18 characters, so a body that stops more than 50 short of the
  // limit has dropped lines that fit.
  expect(lines.slice(1, -1).join('\n').length).toBeGreaterThan(11_950);
  // Index 1 is the line below the heading. Its 12,000 characters include the padded number and the
  // tab, which leaves 11,993 of the file's own.
  expect((await read({ path: 'min.js' })).text.split('\n')[1]).toHaveLength(12_000);
});

test('each reason to refuse a file or path has its own code, whatever words the path contains', async () => {
  const { services } = await connect({ 'a/b.ts': '', '.env': 'KEY=1', 'b.bin': 'a\0b' });
  const codes = async (path: unknown) => (await readFileImpl({ path }, services)).errorCode;
  expect(await codes('gone.ts')).toBe('NOT_FOUND');
  expect(await codes('a')).toBe('IS_DIRECTORY');
  expect(await codes('b.bin')).toBe('BINARY_FILE');
  expect(await codes('.env')).toBe('SECRET_FILE_BLOCKED');
  // The path contains both "not found" and "directory". Judged by the words of the message, this
  // would come out as NOT_FOUND.
  expect(await codes('../not found/directory')).toBe('PATH_OUTSIDE_REPO');
  // A number isn't accepted as a path, and the complaint about the missing argument contains none
  // of the words that have a code.
  expect(await codes(7)).toBe('REPO_ERROR');
});

test('history is returned as compact JSON, and a branch is never taken for an option of git', async () => {
  const { services, connected } = await connect({ 'a.ts': '1' }, { 'b.ts': '1' });
  const [{ id, repository }] = connected as [(typeof connected)[0]];
  // The second commit exists only on "topic", and "main" is checked out again afterwards. The log
  // without a branch can therefore leave it out, as checked below.
  await repository.git('checkout', '-q', '-b', 'topic');
  await repository.commit('Retry twice', { 'a.ts': '2' });
  await repository.git('checkout', '-q', 'main');
  const log = async (input: object) => await gitLogImpl({ repoId: id, ...input }, services);
  expect(parseJson((await log({ branch: 'topic', limit: 1 })).text)).toEqual({
    total: 1,
    commits: [
      {
        shortHash: expect.stringMatching(/^[\da-f]{7}$/),
        message: 'Retry twice',
        author: 'Åse Berg',
        date: expect.stringMatching(/^\d{4}-/),
      },
    ],
  });
  expect((await log({})).text).not.toContain('Retry twice');
  // As an option, `--output` would make git write the log to this file. That the file doesn't
  // exist shows that the text was not passed on as one.
  const target = join(repository.folder, 'written');
  expect(await log({ branch: `--output=${target}` })).toMatchObject({ ok: false });
  expect(existsSync(target)).toBe(false);

  // Something else has been checked out since they were connected.
  await repository.git('switch', '--create', 'fix/retries');
  // A repository that has no branch checked out is listed with "HEAD" as its branch.
  await connected[1]?.repository.git('switch', '--detach');
  const listed = parseJson((await listRepositoriesImpl(services)).text);
  expect(listed).toEqual({
    count: 2,
    repos: [
      { id, name: 'repo0', branch: 'fix/retries' },
      { id: connected[1]?.id, name: 'repo1', branch: 'HEAD' },
    ],
  });
});
