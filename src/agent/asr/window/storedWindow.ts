import type { MemoryManager } from '../../../data/memory/memoryManager.ts';
import type { AsrUtterance } from '../types.ts';
import type { LiveAsrWindowRequest } from './windowRequest.ts';

/**
 * Returns what an earlier run of the program has already transcribed of a window whose page never
 * received the answer. If the model were asked again, the same words would be in the transcript twice.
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
    // If the memory can't be read, there is nothing in it that could be duplicated.
    return [];
  }
}
