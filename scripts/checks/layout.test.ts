import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

import { expect, test } from 'vitest';

import { STOP_ORDER } from '../../src/startup/stopOrder.ts';
import { projectFiles, ROOT } from './projectFiles.ts';

const guide = readFileSync(join(ROOT, 'CONTRIBUTING.md'), 'utf8');

/** The folders from top to bottom, as listed in the guide's table, without `src/`. */
const [, LAYER_TABLE = ''] = /from top to bottom \|\n(.+?)\n\n/s.exec(guide) ?? [];
const LAYERS = [...LAYER_TABLE.matchAll(/`([\w/]+)\/`/g)].map(([, folder = '']) => folder);

const MAY_LOOK_UP = [
  'src/main.ts',
  // It refers to the types of everything that the page sends and receives, wherever they are defined.
  'src/bridge/contract.ts',
];

const IMPORT =
  /^(?:import|export) [^'";]*?from '(\..+?)'|^import '(\..+?)'|\bimport\('(\..+?)'\)/gm;

test('a folder imports only from folders below it in the table of CONTRIBUTING.md', () => {
  expect(LAYERS.length).toBeGreaterThan(30);
  const wrong = projectFiles(
    ...['src', 'bench', 'scripts', 'standins', 'web'].map((folder) => `${folder}/*.ts`),
  )
    // Tests and their helpers may use everything.
    .filter((file) => !/\.test\.ts$|\/test[A-Z]\w*\.ts$/.test(file) && !MAY_LOOK_UP.includes(file))
    .flatMap((file) => {
      const layer = layerOf(file);
      if (layer === undefined) return [`${file} isn't in any folder of the table`];
      return importsOf(file)
        .filter((imported) => (layerOf(imported) ?? -1) < layer)
        .map((imported) => `${file} imports ${imported}`);
    });
  expect(wrong).toEqual([]);
});

test('each step of the start-up, place of the window and settings page is in use', () => {
  const files = projectFiles('src/startup/*.ts', 'web/page/*.ts');
  const used = new Set(files.flatMap(importsOf));
  const parts = files.filter((file) => /\/(?:steps|places|settings)\//.test(file));
  expect(parts.length).toBeGreaterThan(30);
  expect(parts.filter((file) => !used.has(file))).toEqual([]);
});

test('everything in the stop order is ended by a step of the start-up', () => {
  const steps = projectFiles('src/startup/steps/*.ts')
    .map((file) => readFileSync(join(ROOT, file), 'utf8'))
    .join('');
  expect(STOP_ORDER.filter((part) => !steps.includes(`stops.set('${part}'`))).toEqual([]);
});

/** Returns a higher number for a lower layer. The innermost folder in the table counts. */
function layerOf(file: string): number | undefined {
  for (let folder = dirname(file); folder !== '.'; folder = dirname(folder)) {
    const layer = LAYERS.indexOf(folder.replace(/^src\//, ''));
    if (layer >= 0) return layer;
  }
  return undefined;
}

function importsOf(file: string): string[] {
  const code = readFileSync(join(ROOT, file), 'utf8');
  return [...code.matchAll(IMPORT)].map(([, from, bare, lazy]) =>
    join(dirname(file), (from ?? bare ?? lazy)!),
  );
}
