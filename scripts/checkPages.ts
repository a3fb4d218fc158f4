import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { buildExtension } from '../standins/browser/buildExtension.ts';
import { loadPages } from '../web/pages.ts';
import { buildCodingPage, buildPageScript } from './bundles/program.ts';

// Bundles everything that runs in a browser, which fails if it uses what only Node has.
const folder = mkdtempSync(join(tmpdir(), 'kelvo-pages-'));
const builds = [
  loadPages(),
  buildCodingPage(folder),
  buildPageScript(folder),
  buildExtension(folder),
];
const results = await Promise.allSettled(builds);
rmSync(folder, { recursive: true, force: true });
// esbuild has printed the errors.
if (results.some(({ status }) => status === 'rejected')) process.exitCode = 1;
