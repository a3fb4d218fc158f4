import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

import { ownerOf } from '../../../memory/partitionFolder.ts';
import { defaultUserDataFolder } from '../../../shell/userDataFolder.ts';
import { assertKnownMeeting, findMemory, type MemoryTarget } from '../sources/memoryTarget.ts';

/** Only the test world has had this meeting. */
const SEEDED_MEETING_ID = 'tw-design-review-0929';

/** The memory of this user, else the one that holds the test world's meetings. */
export function findSeededMemory(userId: string | undefined): MemoryTarget | undefined {
  if (userId) return findMemory(undefined, userId);
  const memoryDir = join(defaultUserDataFolder(process.env), 'memory');
  if (!existsSync(memoryDir)) return undefined;
  for (const name of readdirSync(memoryDir)) {
    const folder = join(memoryDir, name);
    const memory = { db: join(folder, 'store.db'), userId: ownerOf(folder) ?? name };
    if (!existsSync(memory.db)) continue;
    try {
      assertKnownMeeting(memory, SEEDED_MEETING_ID);
      return memory;
    } catch {
      // Another user's.
    }
  }
  return undefined;
}
