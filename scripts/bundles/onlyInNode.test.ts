import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../src/shared/testFolder.ts';
import { bundle } from './bundle.ts';

const USES_NODE =
  /helper\.ts:2:\d+: ERROR: .*Only Node has (\S+), but .*page\.ts runs in a browser/;

test.each([
  ['export const system = process.platform;', 'process'],
  ['export const system = () => import.meta.dirname;', 'import.meta.dirname'],
  ["import 'node:os'; export const system = 1;", 'node:os'],
  ['export const system = 1; export const unused = () => process.platform;', undefined],
  ['export const system = (process: string) => process;', undefined],
])('a page that imports "%s" is refused because of %s', async (code, name) => {
  const folder = newTestFolder();
  writeFileSync(join(folder, 'helper.ts'), `\n${code}`);
  writeFileSync(join(folder, 'page.ts'), "import { system } from './helper.ts'; alert(system);");
  const build = (platform: 'browser' | 'node') =>
    bundle({
      entryPoints: [join(folder, 'page.ts')],
      outdir: folder,
      bundle: true,
      platform,
      format: 'esm',
      logLevel: 'silent',
    });
  const failure = await build('browser').then(
    () => '',
    (error: Error) => error.message,
  );
  expect(USES_NODE.exec(failure)?.[1]).toBe(name);
  await build('node');
});
