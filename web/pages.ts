import { readFile } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { fileURLToPath } from 'node:url';

import { bundle } from '../scripts/bundles/bundle.ts';

export interface StaticFile {
  readonly type: string;
  readonly body: string | Uint8Array;
}

const pageFile = (name: string): string =>
  fileURLToPath(new URL(`./page/${name}`, import.meta.url));

/** Returns everything that the web app serves besides its back end, by path, bundled in memory. */
export async function loadPages(): Promise<Map<string, StaticFile>> {
  const html = async (name: string): Promise<StaticFile> => ({
    type: 'text/html; charset=utf-8',
    body: await readFile(pageFile(name)),
  });
  const [dashboard, phone, terms, download, assets] = await Promise.all([
    html('dashboard.html'),
    html('phone.html'),
    html('terms.html'),
    html('download.html'),
    bundle({
      entryPoints: {
        dashboard: pageFile('dashboard.ts'),
        phone: pageFile('phone/phone.ts'),
        recorderWorklet: pageFile('capture/recorderWorklet.ts'),
        kelvo: pageFile('styles/kelvo.css'),
      },
      bundle: true,
      format: 'esm',
      target: 'chrome120',
      write: false,
      outdir: 'assets',
      logLevel: 'error',
    }),
  ]);
  const pages = new Map<string, StaticFile>([
    ['/', dashboard],
    ['/dashboard', dashboard],
    ['/phone', phone],
    ['/terms', terms],
    ['/download', download],
  ]);
  for (const file of assets.outputFiles) {
    const name = basename(file.path);
    const type = extname(name) === '.css' ? 'text/css' : 'text/javascript';
    pages.set(`/assets/${name}`, { type: `${type}; charset=utf-8`, body: file.contents });
  }
  return pages;
}
