import type { MemoryDb } from '../../data/memory/database.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';

/** How voices use a user's memory. None of these functions throws or rejects. */

type Memory = Pick<MemoryManager, 'forUser'>;

/** Returns the connection that holds the user's voiceprints, or null if it can't be opened. */
export async function voiceprintDbFor(memory: Memory, userId: UserId): Promise<MemoryDb | null> {
  try {
    return (await memory.forUser(userId)).db;
  } catch {
    return null;
  }
}

/**
 * Returns the names in the meeting's transcript, without duplicates, in the order in which they first
 * spoke.
 */
export async function speakersHeardIn(
  memory: Memory,
  userId: UserId,
  meetingId: MeetingId,
): Promise<string[]> {
  try {
    const { transcripts } = await memory.forUser(userId);
    const segments = await transcripts.getFinalSegments(meetingId);
    const labels = segments.map(({ speaker }) => speaker?.trim() ?? '');
    return [...new Set(labels.filter((label) => label !== ''))];
  } catch {
    return [];
  }
}
