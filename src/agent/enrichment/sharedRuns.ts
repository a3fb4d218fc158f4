import type { EnrichMeeting } from '../../data/memory/channels.ts';
import type { TranscriptSegment } from '../../data/memory/transcriptStore.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';

export type TranscriptReader = (
  userId: UserId,
  meetingId: MeetingId,
) => Promise<readonly TranscriptSegment[]>;

interface Run {
  readonly reply: ReturnType<EnrichMeeting>;
  /** Returns how many utterances it has read. Undefined if it didn't get that far. */
  readonly utterances: () => number | undefined;
}

/**
 * Lets requests for a meeting that is being written up wait for that run and share its reply: a reloaded
 * page asks again, and the project memory would learn everything twice. Words that have arrived since
 * the run read the transcript get a run of their own.
 */
export function shareRuns(
  readTranscript: TranscriptReader,
  start: (
    request: Parameters<EnrichMeeting>,
    read: () => ReturnType<TranscriptReader>,
  ) => ReturnType<EnrichMeeting>,
): EnrichMeeting {
  const runs = new Map<string, Run>();
  return async (...request) => {
    const [userId, meetingId] = request;
    const key = JSON.stringify([userId, meetingId]);
    for (let earlier = runs.get(key); earlier; earlier = runs.get(key)) {
      const reply = await earlier.reply;
      const utterances = earlier.utterances();
      if (utterances === undefined) return reply;
      if ((await readTranscript(userId, meetingId)).length === utterances) return reply;
    }
    let utterances: number | undefined;
    const reply = start(request, async () => {
      const segments = await readTranscript(userId, meetingId);
      utterances = segments.length;
      return segments;
    }).finally(() => runs.delete(key));
    runs.set(key, { reply, utterances: () => utterances });
    return await reply;
  };
}
