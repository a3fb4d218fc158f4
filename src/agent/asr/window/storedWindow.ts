import type { MemoryManager } from '../../../data/memory/memoryManager.ts';
import type { AsrUtterance } from '../types.ts';
import type { LiveAsrWindowRequest } from './windowRequest.ts';

/**
 * What an earlier run of the program has written down of a window whose page didn't live to hear it. Asked
 * of the model once more, the same words would stand in the transcript twice.
 */
export async function storedWindow(
  memory: Pick<MemoryManager, 'forUser'> | undefined,
  { userId, meetingId, windowStartMs, isAskedAgain }: LiveAsrWindowRequest,
): Promise<AsrUtterance[]> {
  if (!isAskedAgain || !memory || !userId || !meetingId) return [];
  try {
    const { transcripts } = await memory.forUser(userId);
    const segments = await transcripts.getWindowSegments(meetingId, windowStartMs);
    return segments.map(({ text, speaker, channel, timestamp }) => ({
      speaker: speaker ?? '',
      text,
      isZarn: channel === 'right',
      tsMs: Date.parse(timestamp),
    }));
  } catch {
    // A memory that can't be read has nothing that could stand twice.
    return [];
  }
}
