/*
 * Checks the guides against the repository: paths must exist, names must occur in the code, and
 * tools must be described. The tests collect what fails and expect an empty list, so a failure
 * names everything at once.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';

import { expect, test } from 'vitest';

const root = join(import.meta.dirname, '..');
const read = (guide: string) => readFileSync(join(root, guide), 'utf8');

test.each([
  'README.md',
  'CONTRIBUTING.md',
  'docs/tools.md',
  'docs/variables.md',
  'bench/README.md',
])('every path named in %s exists', (guide) => {
  // Takes the last word before a closing backtick if it contains a slash: a command ending in `tsx
  // scripts/start.ts` yields `scripts/start.ts`.
  const paths = [...read(guide).matchAll(/(?:`| )([\w.-]+\/(?:[\w.-]+\/)*[\w-]*(?:\.\w+)?)`/g)];
  const missing = paths
    .map(([, path = '']) => path)
    .filter((path) => ![path, `src/${path}`].some((place) => existsSync(join(root, place))));
  expect(missing).toEqual([]);
});

test.each(['README.md', 'CONTRIBUTING.md'])('every name in %s is in the code', (guide) => {
  const files = execFileSync('git', ['ls-files', '-co', '--exclude-standard', '*.ts', '*.css'], {
    cwd: root,
    encoding: 'utf8',
  });
  const paths = files.trim().split('\n');
  // Git still lists a tracked file that was deleted but not staged, so reading it without this
  // check would throw.
  const words = paths.flatMap(
    (path) => (existsSync(join(root, path)) ? read(path) : '').match(/\w+/g) ?? [],
  );
  const known = new Set([...words, ...paths.map((path) => basename(path))]);
  const names = [...read(guide).matchAll(/`([A-Za-z][\w.]*)`/g)].map(([, name = '']) => name);
  // A dotted name such as `vi.waitFor` passes if both parts occur somewhere, but `start.ts` must
  // be a real file's name.
  const isKnown = (name: string) =>
    known.has(name) ||
    (!/\.(?:ts|css)$/.test(name) && name.split('.').every((part) => known.has(part)));
  expect(names.filter((name) => !isKnown(name))).toEqual([]);
});

test("docs/tools.md lists every developers' tool", () => {
  const tools = readdirSync(join(root, 'src/devTools/commands'))
    .filter((file) => !file.endsWith('.test.ts'))
    .map((file) => file.replace('.ts', ''));
  const described = read('docs/tools.md');
  expect(tools.filter((tool) => !described.includes(`\`${tool}\``))).toEqual([]);
});
