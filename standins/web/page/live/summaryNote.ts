import { el, fill, quiet } from '../ui.ts';
import type { MeetingRecorder } from './meetingRecorder.ts';

/** Below the last thing that concerned the engineer: where the summary is once it is written. */
export function createSummaryNote(recorder: MeetingRecorder): HTMLElement {
  const element = el('div', { className: 'after', role: 'status' });
  /** The latest one; an earlier one's summary is under Meetings all the same. */
  let latest: string | undefined;
  recorder.listen({
    onChange() {
      if (!recorder.meeting) return;
      latest = recorder.meeting.id;
      element.replaceChildren();
    },
    onSummary({ id }, outcome) {
      if (id !== latest) return;
      if (!outcome) {
        fill(element, el('p', { className: 'quiet busy' }, 'Writing the summary'));
      } else if (outcome.failure === undefined) {
        fill(element, el('p', {}, el('a', { href: `#meetings/${id}` }, 'Read the summary')));
      } else {
        const why = outcome.failure === '' ? '' : `: ${outcome.failure}`;
        fill(element, quiet(`This meeting has no summary yet${why}`));
      }
    },
  });
  return element;
}
