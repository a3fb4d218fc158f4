import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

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
  const paths = [...read(guide).matchAll(/(?:`| )([\w.-]+\/(?:[\w.-]+\/)*[\w-]*(?:\.\w+)?)`/g)];
  const missing = paths
    .map(([, path = '']) => path)
    .filter((path) => ![path, `src/${path}`].some((place) => existsSync(join(root, place))));
  expect(missing).toEqual([]);
});

test("docs/tools.md lists every developers' tool", () => {
  const tools = readdirSync(join(root, 'src/devTools/commands'))
    .filter((file) => !file.endsWith('.test.ts'))
    .map((file) => file.replace('.ts', ''));
  const described = read('docs/tools.md');
  expect(tools.filter((tool) => !described.includes(`\`${tool}\``))).toEqual([]);
});
