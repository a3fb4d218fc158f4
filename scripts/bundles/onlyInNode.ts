import { readFileSync } from 'node:fs';
import { SourceMap } from 'node:module';
import { dirname, relative, resolve } from 'node:path';

import { build, type BuildOptions, type PartialMessage, type Plugin } from 'esbuild';

const GLOBALS = [
  'process',
  'Buffer',
  'global',
  'setImmediate',
  'clearImmediate',
  '__dirname',
  '__filename',
  'import.meta.dirname',
  'import.meta.filename',
];
const MARK = 'ONLY_IN_NODE_';
const MARKED_GLOBALS = Object.fromEntries(GLOBALS.map((name, index) => [name, MARK + index]));
const USE = new RegExp(`${MARK}(\\d+)|"(node:[\\w/]+)"`, 'g');

/**
 * Refuses to bundle code that uses what only Node has, because the page would stay blank.
 * A global that the page does have is listed in the bundle's `define`.
 */
export const refuseNodeInPages: Plugin = {
  name: 'onlyInNode',
  setup({ initialOptions, onStart }) {
    initialOptions.external = ['node:*', ...(initialOptions.external ?? [])];
    // If the code can't be bundled at all, the actual build says why.
    onStart(async () => ({ errors: await findUses(initialOptions).catch(() => []) }));
  },
};

/** Bundles the code in memory with its globals marked, since only what remains in the bundle matters. */
async function findUses(options: BuildOptions): Promise<PartialMessage[]> {
  const { outputFiles, metafile } = await build({
    ...options,
    plugins: [],
    define: { ...MARKED_GLOBALS, ...options.define },
    format: 'esm',
    sourcemap: 'external',
    metafile: true,
    write: false,
    logLevel: 'silent',
  });
  const textOf = new Map(outputFiles.map(({ path, text }) => [path, text]));
  return [...textOf].flatMap(([path, code]) => {
    const page = metafile.outputs[relative('', path)]?.entryPoint;
    const map = textOf.get(`${path}.map`);
    if (!path.endsWith('.js') || map === undefined) return [];
    const sources = new SourceMap(JSON.parse(map));
    return code.split('\n').flatMap((line, row) =>
      [...line.matchAll(USE)].flatMap(({ index, 1: global, 2: module }) => {
        const place = sources.findEntry(row, index);
        if (!('originalSource' in place)) return [];
        const file = resolve(dirname(path), place.originalSource);
        const name = module ?? GLOBALS[Number(global)]!;
        return {
          text: `Only Node has ${name}, but ${page} runs in a browser`,
          location: {
            file: relative('', file),
            line: place.originalLine + 1,
            column: place.originalColumn,
            length: name.length,
            lineText: readFileSync(file, 'utf8').split('\n')[place.originalLine] ?? '',
          },
        };
      }),
    );
  });
}
