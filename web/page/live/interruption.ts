import type { UnwrittenWindows } from '../capture/unwrittenWindows.ts';
import { clockTime, dayAndTime, dayOf } from '../times.ts';
import { notice } from '../ui.ts';
import type { MeetingRecorder } from './meetingRecorder.ts';

/** If something was heard this recently, the meeting may still be going on. */
const GOES_ON_MS = 10 * 60_000;

/**
 * If a crash has ended a recording, says so until the engineer has seen it, even after another restart.
 */
export async function reportInterruption(
  unwritten: Pick<UnwrittenWindows, 'interruptedAt' | 'noteRecording'>,
  recorder: Pick<MeetingRecorder, 'listen' | 'meeting'>,
): Promise<void> {
  const heardAt = await unwritten.interruptedAt();
  if (heardAt === undefined || recorder.meeting) return;
  const now = Date.now();
  const isToday = dayOf(heardAt) === dayOf(now);
  const when = isToday ? `at ${clockTime(heardAt)}` : `on ${dayAndTime(heardAt)}`;
  const advice =
    now - heardAt < GOES_ON_MS ? ' If the meeting is still going on, start it again.' : '';
  const dismiss = notice(`The recording was interrupted ${when}.${advice}`, () =>
    unwritten.noteRecording(false),
  );
  recorder.listen({ onChange: dismiss });
}
