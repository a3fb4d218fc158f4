import type { UserId } from '../../shared/ids.ts';
import { defaultUserDataFolder } from '../../shell/userDataFolder.ts';
import {
  assertKnownMeeting,
  findMemory,
  memoriesIn,
  type MemoryTarget,
} from '../sources/memoryTarget.ts';

/** Only the test world has this meeting. */
const SEEDED_MEETING_ID = 'tw-design-review-0929';

/** Returns this user's memory. Without a user, returns the one that holds the test world's meetings. */
export function findSeededMemory(userId: UserId | undefined): MemoryTarget | undefined {
  if (userId) return findMemory(undefined, userId);
  return memoriesIn(defaultUserDataFolder(process.env)).find(isSeeded);
}

function isSeeded(memory: MemoryTarget): boolean {
  try {
    assertKnownMeeting(memory, SEEDED_MEETING_ID);
    return true;
  } catch {
    return false;
  }
}
