import { duration } from '../times.ts';
import { el } from '../ui.ts';
import type { MeetingRecorder } from './meetingRecorder.ts';

/** How long the meeting is being recorded by now; empty without one. */
export function createClock(recorder: MeetingRecorder): HTMLElement {
  // A timer isn't read out each second.
  const time = el('span', { role: 'timer', ariaLabel: 'Recording' });
  let ticking: ReturnType<typeof setInterval> | undefined;
  const show = (): void => {
    const { meeting } = recorder;
    time.textContent = meeting ? duration(Date.now() - meeting.startedAt) : '';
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
