/*
 * Builds a folder with two parts, the repository `storefront` and the user data in `data`, and
 * returns their paths together with that of the store.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { partitionFolder } from '../../src/data/memory/partitionFolder.ts';
import { seedTestWorldStore } from '../../src/devTools/sources/seedTestWorld.ts';
import { makeSampleRepository } from '../repository/makeSampleRepository.ts';
import { daysAgo, PRIYA } from '../services/people.ts';

/** Creates the storefront's repository and a memory with the test world's meetings in the folder. */
export async function makeTestWorld(
  folder: string,
): Promise<{ repo: string; userData: string; store: string }> {
  const repo = join(folder, 'storefront');
  // An object with the text of each file under its path, which becomes a single commit.
  const files = JSON.parse(
    readFileSync(join(import.meta.dirname, 'storefront.json'), 'utf8'),
  ) as Record<string, string>;
  await makeSampleRepository(repo, [
    { author: PRIYA.name, date: daysAgo(30, 14), message: 'The storefront', files },
  ]);
  const userData = join(folder, 'data');
  // The same id seeds the store and picks its folder, so the two have to stay in step.
  const userId = 'test-world';
  const { db } = await seedTestWorldStore({ userId, now: new Date().toISOString() });
  const store = join(partitionFolder(join(userData, 'memory'), userId), 'store.db');
  // Has to finish before the database is closed, as it copies from the open one.
  await db.backup(store);
  db.close();
  return { repo, userData, store };
}
