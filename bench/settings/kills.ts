import { fork } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { bundleForNode } from '../../scripts/bundles/bundle.ts';
import type { Report } from '../report.ts';
import { killMidway } from '../shared/killMidway.ts';
import { openSettings } from './killedWriter.ts';

const FOLDERS = 4;
const KILLS_IN_EACH = 50;
/** Long enough for several writes of each file. */
const LONGEST_LIFE_MS = 40;

/** Kills processes at random moments while they write, and checks what the next start finds. */
export async function benchKills(report: Report): Promise<void> {
  const root = await mkdtemp(join(tmpdir(), 'kelvo-kills-'));
  try {
    // Plain JavaScript starts many times faster than code that has to be compiled each time.
    const writer = join(root, 'writer.mjs');
    await bundleForNode({
      entryPoints: [join(import.meta.dirname, 'killedWriter.ts')],
      outfile: writer,
      format: 'esm',
    });
    const broken = await Promise.all(
      Array.from({ length: FOLDERS }, (_, index) => brokenIn(join(root, `${index}`), writer)),
    );
    report(
      'kills.broken',
      broken.reduce((sum, count) => sum + count, 0),
      'files',
    );
  } finally {
    await rm(root, { recursive: true, force: true });
  }
}

/** One process after the other continues with the files that the killed one left behind. */
async function brokenIn(folder: string, writer: string): Promise<number> {
  let broken = 0;
  let settings = await openSettings(folder);
  await Promise.all(Object.values(settings).map((setting) => setting.write(0)));
  let first = 1;
  for (let kill = 0; kill < KILLS_IN_EACH; kill += 1) {
    const log = join(folder, `${kill}.log`);
    const args = [folder, log, String(first)];
    await killMidway(fork(writer, args, { execArgv: [] }), LONGEST_LIFE_MS);
    const lastWrites = new Map<string, number>();
    for (const line of (await readFile(log, 'utf8')).split('\n')) {
      const [name, number] = line.split(':');
      if (name && number) lastWrites.set(name, Number(number));
    }
    const before = settings;
    settings = await openSettings(folder);
    for (const [name, setting] of Object.entries(settings)) {
      const last = lastWrites.get(name);
      const old = last === undefined ? before[name]?.read() : setting.contentOf(last);
      const inProgress = setting.contentOf((last ?? first - 1) + 1);
      if (setting.read() !== old && setting.read() !== inProgress) broken += 1;
    }
    first = Math.max(first, ...lastWrites.values()) + 2;
  }
  return broken;
}
