import { rm } from 'node:fs/promises';
import { join } from 'node:path';

import { build } from 'esbuild';

const root = join(import.meta.dirname, '..');

/** Where the built program lies; its main script is `main.js` in it. */
export const PROGRAM_FOLDER = join(root, 'dist');

/** Builds the program, and the script that its windows lend their pages the bridge with. */
export async function buildProgram(): Promise<void> {
  await rm(PROGRAM_FOLDER, { recursive: true, force: true });
  const common = {
    bundle: true,
    outdir: PROGRAM_FOLDER,
    sourcemap: true,
    logLevel: 'warning',
  } as const;
  await Promise.all([
    build({
      ...common,
      entryPoints: [join(root, 'src/main.ts')],
      platform: 'node',
      format: 'esm',
      target: 'node20',
      splitting: true,
      packages: 'external',
    }),
    build({
      ...common,
      entryPoints: [join(root, 'src/bridge/pageScript.ts')],
      platform: 'browser',
      format: 'iife',
      external: ['electron'],
      target: 'es2022',
      sourcemap: false,
    }),
  ]);
}
