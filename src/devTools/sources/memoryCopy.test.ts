/*
 * Takes a snapshot of a real database file and checks where the copy lies and which leftover
 * folders are cleared.
 */
import { mkdirSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';

import { expect, test } from 'vitest';

import { openDatabase } from '../../data/memory/database.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { snapshotMemory } from './memoryCopy.ts';

/** Higher than any process id. */
const DEAD = 2 ** 30;

test('copies of a memory are kept next to it, and those of a killed tool are deleted', async () => {
  const folder = newTestFolder();
  const file = join(folder, 'store.db');
  openDatabase(file).close();
  // The parent process is still running during the test, so its folder must survive.
  const left = [`copies-${DEAD}-abc`, `copies-${process.ppid}-abc`];
  for (const name of left) mkdirSync(join(folder, name));
  const memory = await snapshotMemory({ db: file, userId: 'mira' });
  const copy = await memory.withCopy(({ db }) => Promise.resolve(db.name));
  // The copy is a file inside a `copies-` folder, hence two steps up.
  expect(dirname(dirname(copy))).toBe(folder);
  expect(readdirSync(folder)).toContain(left[1]);
  expect(readdirSync(folder)).not.toContain(left[0]);
});
