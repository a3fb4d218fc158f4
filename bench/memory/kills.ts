import { fork } from 'node:child_process';
import { mkdtemp, open, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { bundleForNode } from '../../scripts/bundles/bundle.ts';
import { openDatabase } from '../../src/data/memory/database.ts';
import type { Report } from '../report.ts';
import { killMidway } from '../shared/killMidway.ts';

const FOLDERS = 4;
const KILLS_IN_EACH = 25;
/** Long enough for many appends. */
const LONGEST_LIFE_MS = 60;

export async function benchKills(report: Report): Promise<void> {
  const folders = await Promise.all(
    Array.from({ length: FOLDERS }, () => killWriters(KILLS_IN_EACH)),
  );
  const lost = folders.reduce((sum, folder) => sum + folder.lost, 0);
  report('kills.lost', lost, 'segments');
}

/**
 * Kills one process after the other at a random moment while it appends to the same partition. Returns
 * how many segments were acknowledged, and how many of those are missing.
 */
export async function killWriters(kills: number): Promise<{ acknowledged: number; lost: number }> {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-kills-'));
  try {
    const script = await bundledWriter(folder);
    let acknowledged = 0;
    let lost = 0;
    let first = 0;
    for (let kill = 0; kill < kills; kill += 1) {
      const end = await killWriter(script, folder, first);
      const stored = storedNumbers(folder);
      for (let number = first; number < end; number += 1) if (!stored.has(number)) lost += 1;
      acknowledged += end - first;
      first = Math.max(end, ...stored) + 1;
    }
    return { acknowledged, lost };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** The writer starts ten times faster when it is bundled into one file. */
async function bundledWriter(folder: string): Promise<string> {
  const outfile = join(folder, 'writer.cjs');
  await bundleForNode({
    entryPoints: [join(import.meta.dirname, 'killedWriter.ts')],
    outfile,
    external: ['better-sqlite3'],
  });
  return outfile;
}

/** Returns the number after the last segment that the killed process knew to be stored. */
async function killWriter(script: string, folder: string, first: number): Promise<number> {
  const notesPath = join(folder, 'notes');
  const notes = await open(notesPath, 'w');
  const writer = fork(script, [folder, String(first)], {
    execArgv: [],
    env: { ...process.env, NODE_PATH: join(import.meta.dirname, '../../node_modules') },
    stdio: ['ignore', notes.fd, 'inherit', 'ipc'],
  });
  await killMidway(writer, LONGEST_LIFE_MS);
  await notes.close();
  return Number((await readFile(notesPath, 'utf8')).trimEnd().split('\n').at(-1) || first);
}

function storedNumbers(userDataDir: string): Set<number> {
  const db = openDatabase(join(userDataDir, 'memory', 'u', 'store.db'));
  try {
    db.exec(`INSERT INTO seg_fts (seg_fts, rank) VALUES ('integrity-check', 1)`);
    const rows = db.prepare<[], { text: string }>('SELECT text FROM transcript_segments').all();
    return new Set(rows.map((row) => Number(row.text)));
  } finally {
    db.close();
  }
}
