import { el } from '../../../src/ui/elements.ts';
import { duration } from '../times.ts';
import type { MeetingRecorder } from './meetingRecorder.ts';

/** Shows how long the meeting has been recorded. Empty if none is. */
export function createClock(recorder: MeetingRecorder): HTMLElement {
  // Screen readers don't read a timer aloud every second.
  const time = el('span', { role: 'timer', ariaLabel: 'Recording' });
  let ticking: ReturnType<typeof setInterval> | undefined;
  const show = (): void => {
    time.textContent = recorder.meeting ? duration(recorder.lastedMs()) : '';
  };
  recorder.listen({
    onChange() {
      clearInterval(ticking);
      if (recorder.meeting) ticking = setInterval(show, 1000);
      show();
    },
  });
  return time;
}
