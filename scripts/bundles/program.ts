import { constants, copyFile, mkdir, readdir, readFile, rm, symlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

import type { Plugin } from 'esbuild';

import { CODING_PAGE_PATH } from '../../src/bridge/names.ts';
import { bundleForBrowser, bundleForNode } from './bundle.ts';

const root = join(import.meta.dirname, '../..');

/** The folder of the built program. Its main script is `main.js`. */
export const PROGRAM_FOLDER = join(root, 'dist');

/**
 * Packages of many small files. Finding those at the start takes longer than loading all of the
 * program's own code. Of zod, only the parts that `import * as z` visibly uses are included.
 */
const BUNDLED_PACKAGES = Object.fromEntries(
  ['zod', 'semver'].map((name) => [name, fileURLToPath(import.meta.resolve(name))]),
);

const OPTIONS = {
  format: 'esm',
  target: 'node20',
  splitting: true,
  packages: 'external',
  alias: BUNDLED_PACKAGES,
} as const;

/** Builds into a folder inside the project, where the program finds its packages. */
export async function buildProgram(folder: string = PROGRAM_FOLDER): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  await Promise.all([
    buildPageScript(folder),
    buildCodingPage(folder),
    copyShellScripts(join(folder, 'scripts')),
    bundleForNode({
      ...OPTIONS,
      entryPoints: {
        main: join(root, 'src/main.ts'),
        embedderThread: join(root, 'src/agent/speaker/embedderThread.ts'),
      },
      outdir: folder,
      sourcemap: true,
      define: {
        BUILT_FIREBASE_WEB_API_KEY: JSON.stringify(process.env['KELVO_FIREBASE_WEB_API_KEY'] ?? ''),
      },
    }),
  ]);
}

/** The program looks for all of them next to its own code. */
async function copyShellScripts(folder: string): Promise<void> {
  const source = join(root, 'src');
  const scripts = (await readdir(source, { recursive: true })).filter((name) =>
    name.endsWith('.sh'),
  );
  await mkdir(folder, { recursive: true });
  const copy = (name: string) =>
    copyFile(join(source, name), join(folder, basename(name)), constants.COPYFILE_EXCL);
  await Promise.all(scripts.map(copy));
}

/**
 * Builds scripts, which then start several times faster. Each goes into the folder under the given name,
 * and still finds the project's packages and what is next to its source.
 */
export async function buildScripts(
  folder: string,
  sources: Readonly<Record<string, string>>,
): Promise<void> {
  await Promise.all([
    symlink(join(root, 'node_modules'), join(folder, 'node_modules')),
    bundleForNode({
      ...OPTIONS,
      entryPoints: { ...sources },
      outdir: folder,
      plugins: [keepPaths],
    }),
  ]);
}

/** Gives each file the path of its source. */
const keepPaths: Plugin = {
  name: 'keepPaths',
  setup({ onLoad }) {
    onLoad({ filter: /\.ts$/ }, async ({ path }) => ({
      loader: 'ts',
      contents: (await readFile(path, 'utf8'))
        .replaceAll('import.meta.dirname', JSON.stringify(dirname(path)))
        .replaceAll('import.meta.filename', JSON.stringify(path)),
    }));
  },
};

/** Builds the script with which the program's windows expose the bridge to their pages. */
export async function buildPageScript(folder: string): Promise<void> {
  await bundleForBrowser('pageScript', folder);
}

/** Builds the page of the coding agent. */
export async function buildCodingPage(folder: string): Promise<void> {
  const source = join(root, 'src', dirname(CODING_PAGE_PATH));
  const outdir = join(folder, dirname(CODING_PAGE_PATH));
  await mkdir(outdir, { recursive: true });
  await Promise.all([
    copyFile(join(source, 'index.html'), join(outdir, 'index.html')),
    bundleForBrowser('codingPage', outdir),
  ]);
}
