import { el, renew } from '../../../src/ui/elements.ts';
import { announce } from '../../../src/ui/messages.ts';
import type { PlaceContext } from '../place.ts';
import { problemView } from '../problemView.ts';
import type { Meeting } from '../transcripts.ts';

/** Shown below the last card: why there is no summary. If there is one, the bar says where. */
export function createSummaryNote({ recorder, summaries }: PlaceContext): HTMLElement {
  const element = el('div', { className: 'after' });
  /** The latest meeting. An earlier one's summary is under Meetings anyway. */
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
    if (!meeting || id !== meeting.id) return;
    const problem = typeof state === 'object' && 'problem' in state && state.problem;
    renew(element, problem && problemView(problem, () => summaries.write(meeting)));
    if (problem) announce(problem.text, element);
  });
  return element;
}
