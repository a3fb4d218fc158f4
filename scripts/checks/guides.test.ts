/*
 * Compares the guides with the files and code of the project, so a renamed or removed file, name
 * or tool fails here until the guides follow.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';

import { expect, test } from 'vitest';

import { projectFiles, ROOT } from './projectFiles.ts';

const read = (guide: string) => readFileSync(join(ROOT, guide), 'utf8');

test.each([
  'README.md',
  'CONTRIBUTING.md',
  'docs/tools.md',
  'docs/variables.md',
  'bench/README.md',
])('every path named in %s exists', (guide) => {
  // A path contains a slash and ends at a backtick, but may start after a space: of a command such
  // as `node scripts/build.ts`, the script is checked.
  const paths = [...read(guide).matchAll(/(?:`| )([\w.-]+\/(?:[\w.-]+\/)*[\w-]*(?:\.\w+)?)`/g)];
  const missing = paths
    .map(([, path = '']) => path)
    .filter((path) => ![path, `src/${path}`].some((place) => existsSync(join(ROOT, place))));
  expect(missing).toEqual([]);
});

test.each(['README.md', 'CONTRIBUTING.md'])('every name in %s is in the code', (guide) => {
  const paths = projectFiles('*.ts', '*.css');
  const words = paths.flatMap((path) => read(path).match(/\w+/g) ?? []);
  const known = new Set([...words, ...paths.map((path) => basename(path))]);
  const names = [...read(guide).matchAll(/`([A-Za-z][\w.]*)`/g)].map(([, name = '']) => name);
  // A dotted name such as `process.env` is known if each of its parts is. A file name has to match
  // as a whole, since its parts could occur anywhere in the code.
  const isKnown = (name: string) =>
    known.has(name) ||
    (!/\.(?:ts|css)$/.test(name) && name.split('.').every((part) => known.has(part)));
  expect(names.filter((name) => !isKnown(name))).toEqual([]);
});

test("docs/tools.md lists every developers' tool", () => {
  // The file name without its ending is the tool's name, which the guide must contain in
  // backticks.
  const tools = readdirSync(join(ROOT, 'src/devTools/commands'))
    .filter((file) => !file.endsWith('.test.ts'))
    .map((file) => file.replace('.ts', ''));
  const described = read('docs/tools.md');
  expect(tools.filter((tool) => !described.includes(`\`${tool}\``))).toEqual([]);
});
