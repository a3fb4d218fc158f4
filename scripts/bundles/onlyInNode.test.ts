/*
 * Bundles a page of two files with the plugin, and checks which name, if any, the build is refused
 * for.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { build } from 'esbuild';
import { expect, test } from 'vitest';

import { newTestFolder } from '../../src/shared/testFolder.ts';
import { refuseNodeInPages } from './onlyInNode.ts';

/**
 * The helper's code starts on its second line, so `:2:` matches only if the error points into the
 * source and not into the bundle.
 */
const USES_NODE =
  /helper\.ts:2:\d+: ERROR: .*Only Node has (\S+), but .*page\.ts runs in a browser/;

// The last two cases pass: an unused export is dropped from the bundle, and a parameter called
// `process` isn't the global.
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
  const failure = await build({
    entryPoints: [join(folder, 'page.ts')],
    outdir: folder,
    bundle: true,
    format: 'esm',
    plugins: [refuseNodeInPages],
    logLevel: 'silent',
  }).then(
    () => '',
    (error: Error) => error.message,
  );
  expect(USES_NODE.exec(failure)?.[1]).toBe(name);
});
