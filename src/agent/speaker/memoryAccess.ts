import type { MemoryDb } from '../../data/memory/database.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';

/** What the voices use of a user's memory. None of it fails towards the caller. */

type Memory = Pick<MemoryManager, 'forUser'>;

/** The connection under which the user's voiceprints are kept; null when it can't be opened. */
export async function voiceprintDbFor(memory: Memory, userId: UserId): Promise<MemoryDb | null> {
  try {
    return (await memory.forUser(userId)).db;
  } catch {
    return null;
  }
}

/** Whom the meeting's transcript names, each once, in the order of their first words. */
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
