import type { PlaceContext } from '../place.ts';
import { problemView } from '../problemView.ts';
import type { Meeting } from '../transcripts.ts';
import { el, fill } from '../ui.ts';

/** Below the last card: where the summary is once it is written. */
export function createSummaryNote({ recorder, summaries }: PlaceContext): HTMLElement {
  const element = el('div', { className: 'after', role: 'status' });
  /** The latest one; an earlier one's summary is under Meetings all the same. */
  let latest: Meeting | undefined;
  recorder.listen({
    onChange() {
      if (!recorder.meeting) return;
      latest = recorder.meeting;
      element.replaceChildren();
    },
  });
  summaries.listen((id) => {
    const meeting = latest;
    const state = summaries.of(id);
    if (!meeting || id !== meeting.id || !state) return;
    if (state === 'writing') {
      fill(element, el('p', { className: 'quiet busy' }, 'Writing the summary'));
    } else if (state !== 'written' && 'problem' in state) {
      const { problem } = state;
      fill(
        element,
        problemView(problem, () => summaries.write(meeting)),
      );
    } else {
      fill(element, el('p', {}, el('a', { href: `#meetings/${id}` }, 'Read the summary')));
    }
  });
  return element;
}
