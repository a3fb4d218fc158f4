/*
 * Checks that killing processes neither loses nor repeats events. Several folders are worked on at
 * once, each with its own web server and its own succession of killed processes. An uplink in this
 * process then sends what they left behind, and the event file is compared with what the server
 * received.
 */
import { fork } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { bundleForNode } from '../../scripts/bundles/bundle.ts';
import { isRecord, parseJson } from '../../src/shared/input.ts';
import { startWebServer } from '../../web/server.ts';
import type { Report } from '../report.ts';
import { killMidway } from '../shared/killMidway.ts';
import { openUplink, userId } from './openUplink.ts';

const FOLDERS = 4;
const KILLS_IN_EACH = 25;
/** Long enough for many passes. */
const LONGEST_LIFE_MS = 300;

export async function benchKills(report: Report): Promise<void> {
  const wrong = await Promise.all(
    Array.from({ length: FOLDERS }, () => killUplinks(KILLS_IN_EACH)),
  );
  report(
    'kills.events',
    wrong.reduce((sum, events) => sum + events, 0),
    'events',
  );
}

/**
 * Kills one process after the other in the middle of a pass over the same files, and returns how many
 * events the back end then lacks or has twice.
 */
async function killUplinks(kills: number): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-kills-'));
  const web = await startWebServer({ port: 0 });
  try {
    // The script lies in a temporary folder, from which Node.js would not find better-sqlite3,
    // left out of the bundle. NODE_PATH below points to it.
    const script = join(folder, 'uplink.cjs');
    await bundleForNode({
      entryPoints: [join(import.meta.dirname, 'killedUplink.ts')],
      outfile: script,
      external: ['better-sqlite3'],
    });
    const env = { ...process.env, NODE_PATH: join(import.meta.dirname, '../../node_modules') };
    for (let kill = 0; kill < kills; kill += 1) {
      await killMidway(fork(script, [folder, web.url], { execArgv: [], env }), LONGEST_LIFE_MS);
    }
    const uplink = openUplink(folder, web.url);
    // Passes go on until one collects nothing. Without this, events merely waiting to be sent
    // would count as lacking.
    while ((await uplink.drainNow()).collected > 0);
    uplink.stop();

    const received = web.backEnd.telemetryOf(userId);
    const cards = new Set(received.map(({ cardId }) => cardId));
    const written = (await readFile(join(folder, 'telemetry', 'events.ndjson'), 'utf8'))
      .split('\n')
      .map(parseJson)
      .filter(isRecord);
    const lacking = written.filter(({ cardId }) => !cards.has(cardId)).length;
    // Ten received events with nine different ids count as one too many.
    const twice = received.length - new Set(received.map(({ eventId }) => eventId)).size;
    // If nothing had been written either, the result would be a perfect 0.
    if (received.length === 0) throw new Error('Nothing was sent');
    return lacking + twice;
  } finally {
    await web.close();
    await rm(folder, { recursive: true, force: true });
  }
}
