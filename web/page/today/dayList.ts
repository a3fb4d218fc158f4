/*
 * Draws the day's meetings as a list of links and updates it in place. Each call of `show` takes
 * the whole list, reuses the entries whose meeting id it already knows, and brings the elements
 * into the new order. The entries then fill in their own time, title and first briefing point.
 */
import { el } from '../../../src/ui/elements.ts';
import { wordsOf } from '../markdown.ts';
import { clockTime } from '../times.ts';
import { pointsToRead } from './briefingView.ts';
import type { DayMeeting } from './day.ts';

interface Entry {
  readonly element: HTMLElement;
  show(meeting: DayMeeting, isChosen: boolean): void;
}

/**
 * The day's meetings, two lines each. An entry keeps its element in all its states, because the
 * keyboard focus may be on it when its briefing arrives.
 */
export function createDayList(): {
  readonly element: HTMLElement;
  show(meetings: readonly DayMeeting[], chosenId: string | undefined): void;
} {
  const element = el('ul', { className: 'entries' });
  let entries = new Map<string, Entry>();
  return {
    element,
    show(meetings, chosenId) {
      const before = entries;
      entries = new Map(
        meetings.map((meeting) => {
          const entry = before.get(meeting.id) ?? createEntry();
          entry.show(meeting, meeting.id === chosenId);
          return [meeting.id, entry];
        }),
      );
      // Stale entries go first, so that the rest line up with their index. If the first of three
      // meetings is over, the other two then needn't be moved.
      for (const [id, entry] of before) if (!entries.has(id)) entry.element.remove();
      [...entries.values()].forEach((entry, index) => {
        const next = element.children[index] ?? null;
        // Moving an element that is already in place would take the keyboard focus from it.
        if (next !== entry.element) element.insertBefore(entry.element, next);
      });
    },
  };
}

function createEntry(): Entry {
  const time = el('span', { className: 'time' });
  const title = el('strong');
  const gist = el('span');
  const link = el('a', {}, time, title, gist);
  return {
    element: el('li', {}, link),
    show(meeting, isChosen) {
      const { id, scheduledAt, briefing, isPreparing } = meeting;
      link.href = `#today/${encodeURIComponent(id)}`;
      link.ariaCurrent = isChosen ? 'true' : null;
      time.textContent = clockTime(Date.parse(scheduledAt));
      title.textContent = meeting.title;
      // Without a briefing there is no point at all. A briefing whose sections are all without
      // news still gives one, so it isn't shown as a problem.
      const [point] = pointsToRead(briefing).flatMap(({ points }) => points);
      gist.className = isPreparing ? 'quiet busy' : point === undefined ? 'problem' : 'quiet';
      const words = point === undefined ? ['No briefing'] : wordsOf(point);
      // The entry is already a link, so its text must not contain any.
      gist.textContent = isPreparing
        ? 'Preparing the briefing'
        : el('span', {}, ...words).textContent;
    },
  };
}
