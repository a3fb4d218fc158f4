import type { MemoryManager } from '../../../data/memory/memoryManager.ts';
import type { TranscriptSegment } from '../../../data/memory/transcriptStore.ts';
import { errorText } from '../../../shared/errors.ts';
import type { MeetingId, UserId } from '../../../shared/ids.ts';
import { textField } from '../../../shared/input.ts';
import { createOutageLog } from './outageLog.ts';

/**
 * Stores what was said in its user's memory. If the disk is full, it waits for free space, and nothing
 * is lost.
 */
export interface TranscriptKeeper {
  /** Never throws. */
  keep(memory: Memory, userId: UserId, meetingId: MeetingId, segment: TranscriptSegment): void;
  /** Returns whether lines of this user are waiting because they couldn't be stored. */
  isBehind(userId: UserId): boolean;
  /** Returns the waiting lines of one meeting, in the order in which they were heard. */
  waitingOf(userId: UserId, meetingId: MeetingId): TranscriptSegment[];
}

type Memory = Pick<MemoryManager, 'forUser'>;

interface Line {
  readonly meetingId: MeetingId;
  readonly segment: TranscriptSegment;
}

const TRY_AGAIN_MS = 30_000;
/** Several days of meetings. */
const MAX_LINES = 50_000;

export function createTranscriptKeeper(): TranscriptKeeper {
  const outages = createOutageLog("transcript lines can't be saved");
  /** Keyed by user, in the order in which the lines were heard. */
  const waiting = new Map<UserId, Line[]>();
  const storing = new Set<string>();
  const retries = new Map<UserId, NodeJS.Timeout>();

  async function store(memory: Memory, userId: UserId, lines: Line[]): Promise<void> {
    if (storing.has(userId)) return;
    storing.add(userId);
    clearTimeout(retries.get(userId));
    try {
      const { transcripts } = await memory.forUser(userId);
      for (let next = lines[0]; next; next = lines[0]) {
        const { meetingId } = next;
        const end = lines.findIndex((line) => line.meetingId !== meetingId);
        const batch = lines.slice(0, end < 0 ? lines.length : end);
        await transcripts.append(
          meetingId,
          batch.map(({ segment }) => segment),
        );
        lines.splice(0, batch.length);
      }
      retries.delete(userId);
      outages.worked();
    } catch (error) {
      outages.failed(textField(error, 'code') ?? errorText(error));
      retries.set(
        userId,
        setTimeout(() => void store(memory, userId, lines), TRY_AGAIN_MS).unref(),
      );
    } finally {
      storing.delete(userId);
    }
  }

  return {
    keep(memory, userId, meetingId, segment) {
      const lines = waiting.get(userId) ?? [];
      waiting.set(userId, lines);
      lines.push({ meetingId, segment });
      if (lines.length > MAX_LINES) lines.shift();
      void store(memory, userId, lines);
    },
    isBehind: (userId) => retries.has(userId),
    waitingOf: (userId, meetingId) =>
      (waiting.get(userId) ?? [])
        .filter((line) => line.meetingId === meetingId)
        .map(({ segment }) => segment),
  };
}
