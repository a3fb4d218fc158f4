import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { parseJson, textField } from '../shared/input.ts';

/**
 * The user's own folder, made when there is none. Ids can map to the same name, and some disks take
 * names that differ only in case for one, so each folder remembers whose it is: the next user of a
 * name gets a folder with a hash of the id appended.
 */
export function partitionFolder(memoryDir: string, userId: string): string {
  const name = userId.replace(/[^A-Za-z0-9_-]/g, '_').slice(0, 120);
  const hash = createHash('sha256').update(userId).digest('hex');
  for (let digits = 0; ; digits += 8) {
    const folder = join(memoryDir, digits === 0 ? name : `${name}-${hash.slice(0, digits)}`);
    if (ownerOf(folder, userId) === userId) return folder;
  }
}

/** Whose the folder is; one that is nobody's becomes the asking user's. */
function ownerOf(folder: string, userId: string): string {
  const note = join(folder, 'owner.json');
  const owner = existsSync(note)
    ? textField(parseJson(readFileSync(note, 'utf8')), 'userId')
    : undefined;
  if (owner !== undefined) return owner;
  // It holds transcripts: what is made here, missing parents too, is the owner's alone.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(note, JSON.stringify({ userId }));
  return userId;
}
