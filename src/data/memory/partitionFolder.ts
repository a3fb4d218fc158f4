import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import type { UserId } from '../../shared/ids.ts';
import { parseJson, userIdOf } from '../../shared/input.ts';

/**
 * Returns the user's own folder, and creates it if necessary. Several ids can map to the same name, and
 * some disks don't distinguish upper and lower case. So each folder records its owner, and the next
 * user with the same name gets a folder with a hash of the id appended.
 */
export function partitionFolder(memoryDir: string, userId: UserId): string {
  for (const folder of possibleFolders(memoryDir, userId)) {
    if ((ownerOf(folder) ?? takeFolder(folder, userId)) === userId) return folder;
  }
  throw new Error(`${memoryDir} has no unused folder name for this user.`);
}

/** Returns the user's own folder if there is one. Creates nothing. */
export function findPartition(memoryDir: string, userId: UserId): string | undefined {
  for (const folder of possibleFolders(memoryDir, userId)) {
    const owner = ownerOf(folder);
    if (owner === undefined || owner === userId) return owner && folder;
  }
  return undefined;
}

function* possibleFolders(memoryDir: string, userId: UserId): Generator<string> {
  const name = userId.replace(/[^A-Za-z0-9_-]/g, '_').slice(0, 120);
  const hash = createHash('sha256').update(userId).digest('hex');
  for (let digits = 0; digits <= hash.length; digits += 8) {
    yield join(memoryDir, digits === 0 ? name : `${name}-${hash.slice(0, digits)}`);
  }
}

/** Returns the owner of the folder, or undefined if it has none. */
export function ownerOf(folder: string): UserId | undefined {
  const note = join(folder, 'owner.json');
  return existsSync(note) ? userIdOf(parseJson(readFileSync(note, 'utf8'))) : undefined;
}

function takeFolder(folder: string, userId: UserId): UserId {
  // It contains transcripts, so everything created here, including missing parents, is accessible only
  // to the owner.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(join(folder, 'owner.json'), JSON.stringify({ userId }));
  return userId;
}
