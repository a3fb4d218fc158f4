/*
 * Reads the HTML pages and the stylesheet, bundles the dashboard's script with esbuild, and
 * returns them as one map from URL path to content type and body. The bodies stay in memory, so a
 * change on disk shows after the next `loadPages`. One unreadable file or failed bundle rejects
 * the whole load.
 */
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';

import { build } from 'esbuild';

interface StaticFile {
  readonly type: string;
  readonly body: string | Uint8Array;
}

/** Everything the web app serves besides its back end, by path. */
export type Pages = ReadonlyMap<string, StaticFile>;

const pageFile = (name: string): string =>
  fileURLToPath(new URL(`./page/${name}`, import.meta.url));

/** Reads the pages and bundles their scripts in memory. */
export async function loadPages(): Promise<Pages> {
  const html = async (name: string): Promise<StaticFile> => ({
    type: 'text/html; charset=utf-8',
    body: await readFile(pageFile(name)),
  });
  const [dashboard, terms, download, style, scripts] = await Promise.all([
    html('dashboard.html'),
    html('terms.html'),
    html('download.html'),
    readFile(pageFile('kelvo.css')),
    build({
      entryPoints: [pageFile('dashboard.ts')],
      bundle: true,
      format: 'esm',
      target: 'chrome120',
      sourcemap: 'inline',
      write: false,
      outdir: 'assets',
      logLevel: 'silent',
    }),
  ]);
  const pages = new Map<string, StaticFile>([
    ['/', dashboard],
    ['/dashboard', dashboard],
    ['/terms', terms],
    ['/download', download],
    ['/assets/kelvo.css', { type: 'text/css; charset=utf-8', body: style }],
  ]);
  for (const file of scripts.outputFiles) {
    // The output path is absolute and uses the separators of the system. `dashboard.ts` becomes
    // `dashboard.js` in `outdir`, which is served as `/assets/dashboard.js`.
    const name = file.path.split(/[\\/]/).at(-1) ?? '';
    pages.set(`/assets/${name}`, { type: 'text/javascript; charset=utf-8', body: file.contents });
  }
  return pages;
}
