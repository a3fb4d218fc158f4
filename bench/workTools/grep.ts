/*
 * Times the program's grep service against a bare ripgrep process over the same generated
 * repository, and reports how their middle times compare. One temporary folder holds both the
 * sources and the data of the repositories; the sources have to be written before their folder is
 * added. Both searches run through the same timer, which also checks the number of lines, so an
 * incomplete search ends the benchmark instead of looking fast.
 */
import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

import { rgPath } from '@vscode/ripgrep';

import { createDefaultRepositories } from '../../src/data/localRepoServer/repositories.ts';
import { percentile } from '../../src/shared/figures.ts';
import { gitOutput } from '../../src/shared/git.ts';
import type { Report } from '../report.ts';

const FOLDERS = 400;
const FILES_IN_EACH = 50;
const RUNS = 60;
/** In one file of each folder. */
const PATTERN = 'rareWord\\w+';

/** A search through 20,000 files, compared with ripgrep alone, which prints the same lines. */
export async function benchGrep(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-grep-'));
  try {
    await writeSources(folder);
    const repositories = createDefaultRepositories(join(folder, 'data'));
    await repositories.repoConfigService.addRepo(join(folder, 'repo'));
    const search = async () =>
      (await repositories.searchService.grep({ pattern: PATTERN })).lines.length;
    const bare = async () => {
      const args = ['--line-number', '--no-heading', PATTERN, '.'];
      const { stdout } = await promisify(execFile)(rgPath, args, { cwd: join(folder, 'repo') });
      // No output at all would count as 1 line here, because splitting an empty text gives one
      // part; `timeOf` still refuses it.
      return stdout.trim().split('\n').length;
    };
    const times = { search: [] as number[], bare: [] as number[] };
    for (let run = 0; run < RUNS; run++) {
      // The two take turns, so a slow spell of the machine falls on both.
      times.bare.push(await timeOf(bare));
      times.search.push(await timeOf(search));
    }
    // A ratio of 2 means that the service takes twice as long as ripgrep alone.
    report('grep.ratio', percentile(times.search, 0.5) / percentile(times.bare, 0.5));
  } finally {
    await rm(folder, { recursive: true });
  }
}

/** Returns milliseconds. Throws if the lines found aren't the ones that were written. */
async function timeOf(search: () => Promise<number>): Promise<number> {
  const start = performance.now();
  const found = await search();
  if (found !== FOLDERS) throw new Error(`${found} lines were found instead of ${FOLDERS}`);
  return performance.now() - start;
}

async function writeSources(folder: string): Promise<void> {
  const line = 'export const value = compute(first, second); // what callers rely on\n';
  for (let index = 0; index < FOLDERS; index++) {
    // The 400 modules are spread evenly over 20 parts: index 27 goes to `part7/module27`.
    const inside = join(folder, 'repo', `part${index % 20}`, `module${index}`);
    await mkdir(inside, { recursive: true });
    await Promise.all(
      Array.from({ length: FILES_IN_EACH }, (_, file) =>
        writeFile(
          join(inside, `file${file}.ts`),
          line.repeat(80) + (file === 7 ? `rareWord${index}\n` : ''),
        ),
      ),
    );
  }
  await gitOutput(join(folder, 'repo'), ['init', '-q']);
}
