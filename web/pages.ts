/*
 * Reads the HTML pages and bundles the scripts and styles, then returns them as one map from URL
 * path to content type and body.
 */
import { readFile } from 'node:fs/promises';
import { basename, extname } from 'node:path';

import { bundleForBrowser } from '../scripts/bundles/bundle.ts';

export interface StaticFile {
  readonly type: string;
  readonly body: string | Uint8Array;
}

/** Returns everything that the web app serves besides its back end, by path, bundled in memory. */
export async function loadPages(): Promise<Map<string, StaticFile>> {
  const html = async (name: string): Promise<StaticFile> => ({
    type: 'text/html; charset=utf-8',
    body: await readFile(new URL(`./page/${name}`, import.meta.url)),
  });
  // If one file can't be read or the bundle fails, the whole load is rejected, so no path is
  // silently absent.
  const [dashboard, phone, terms, download, assets] = await Promise.all([
    html('dashboard.html'),
    html('phone.html'),
    html('terms.html'),
    html('download.html'),
    bundleForBrowser('webApp'),
  ]);
  const pages = new Map<string, StaticFile>([
    ['/', dashboard],
    ['/dashboard', dashboard],
    ['/phone', phone],
    ['/terms', terms],
    ['/download', download],
  ]);
  for (const file of assets) {
    const name = basename(file.path);
    // Whatever isn't a style sheet is served as JavaScript.
    const type = extname(name) === '.css' ? 'text/css' : 'text/javascript';
    // The folder is dropped, so the names of assets must differ even between folders.
    pages.set(`/assets/${name}`, { type: `${type}; charset=utf-8`, body: file.contents });
  }
  return pages;
}
