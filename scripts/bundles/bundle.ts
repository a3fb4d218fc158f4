import { statSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';

import { build, type BuildOptions, type OutputFile, stop } from 'esbuild';

import { refuseNodeInPages } from './onlyInNode.ts';

const root = join(import.meta.dirname, '../..');
const codingPage = join(root, 'src/agent/codingAgent/page');
const extension = join(root, 'standins/browser/extension');
const webApp = join(root, 'web/page');

/** Everything that runs in a browser. `npm run check` bundles it all. */
export const BROWSER_BUNDLES = {
  /** The page in the window, and the phone's. */
  webApp: {
    entryPoints: {
      dashboard: join(webApp, 'dashboard.ts'),
      phone: join(webApp, 'phone/phone.ts'),
      recorderWorklet: join(webApp, 'capture/recorderWorklet.ts'),
      kelvo: join(webApp, 'styles/kelvo.css'),
    },
    format: 'esm',
    target: 'chrome120',
  },
  /** With this script, the program's windows expose the bridge to their pages. */
  pageScript: {
    entryPoints: [join(root, 'src/bridge/pageScript.ts')],
    format: 'iife',
    target: 'es2022',
    external: ['electron'],
    // Electron provides it.
    define: { process: 'process' },
  },
  /** Chromium doesn't load modules from files, so the page has a single script. */
  codingPage: {
    entryPoints: [join(codingPage, 'page.ts'), join(codingPage, 'page.css')],
    format: 'iife',
    target: 'chrome120',
  },
  extension: {
    entryPoints: [join(extension, 'background.ts'), join(extension, 'consentPage.ts')],
    format: 'iife',
    target: 'es2023',
  },
} as const satisfies Record<string, BuildOptions>;

interface BrowserBundle {
  readonly files: readonly OutputFile[];
  readonly isCurrent: () => boolean;
}

type BundleName = keyof typeof BROWSER_BUNDLES;
const latest = new Map<BundleName, Promise<BrowserBundle>>();

/**
 * Bundles code for a browser, unless none of it has changed since the last time, and returns the files.
 * Writes them if there is a folder for them. Fails if the code uses what only Node has.
 */
export async function bundleForBrowser(
  name: BundleName,
  folder?: string,
): Promise<readonly OutputFile[]> {
  const bundled = Promise.resolve(latest.get(name)).then(
    (previous) => (previous?.isCurrent() ? previous : buildForBrowser(name)),
    () => buildForBrowser(name),
  );
  latest.set(name, bundled);
  const { files } = await bundled;
  if (folder !== undefined) {
    await mkdir(folder, { recursive: true });
    await Promise.all(
      files.map(({ path, contents }) => writeFile(join(folder, basename(path)), contents)),
    );
  }
  return files;
}

async function buildForBrowser(name: BundleName): Promise<BrowserBundle> {
  const startedAt = Date.now();
  const { outputFiles = [], metafile } = await bundle({
    ...BROWSER_BUNDLES[name],
    outdir: 'assets',
    write: false,
    metafile: true,
    platform: 'browser',
    plugins: [refuseNodeInPages],
  });
  const sources = Object.keys(metafile?.inputs ?? {}).map((path) => resolve(path));
  return {
    files: outputFiles,
    isCurrent: () =>
      sources.every((path) => {
        const changedAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs;
        return changedAt !== undefined && changedAt < startedAt;
      }),
  };
}

/** Bundles code for Node, and writes it. */
export async function bundleForNode(options: Omit<BuildOptions, 'platform'>): Promise<void> {
  await bundle({ ...options, platform: 'node' });
}

let running = 0;

/**
 * esbuild's process would otherwise wait for the next build, with 50 MB and forty wake-ups per second
 * for as long as Kelvo runs. So it is stopped after the last build in progress.
 */
async function bundle(options: BuildOptions) {
  running += 1;
  try {
    return await build({ bundle: true, logLevel: 'warning', ...options });
  } finally {
    running -= 1;
    if (running === 0) await stop();
  }
}
