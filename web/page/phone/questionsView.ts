/*
 * Builds the element for one question, with its answer once settled and a progress note before
 * that. The caller replaces the element when the question changes; only the line about freshness
 * later updates itself.
 */
import { el, quiet } from '../../../src/ui/elements.ts';
import type { ShownQuestion } from '../../../standins/backEnd/phone/phoneSide.ts';
import { markdown } from '../markdown.ts';
import { dayAndTime } from '../times.ts';

/** After this long, an answer isn't "just now" any more. */
const FRESH_MS = 5 * 60_000;

export function questionView(asked: ShownQuestion): HTMLElement {
  const { id, question, state, statusNote, answerMarkdown } = asked;
  const view = el('div', {}, el('p', {}, el('strong', {}, question)));
  // The page finds the old element of a question by this id when it replaces it.
  view.dataset['id'] = id;
  if (state === 'settled') {
    view.append(
      el('div', { className: 'words' }, ...markdown(answerMarkdown)),
      freshnessView(asked),
    );
  } else {
    const isTaken = state === 'running';
    // An empty note also becomes "thinking". Any state other than "settled" and "running" counts
    // as waiting.
    const note = quiet(isTaken ? statusNote || 'thinking' : 'waiting for your desktop');
    note.classList.toggle('busy', isTaken);
    view.append(note);
  }
  return view;
}

/** Says how current the answer is. Later, that has to include when it was given. */
function freshnessView({ freshnessNote, answeredAt }: ShownQuestion): HTMLElement {
  const view = el('p', { className: 'quiet small' }, freshnessNote);
  if (answeredAt === '') return view;
  const answeredMs = Date.parse(answeredAt);
  const showTime = (): void => {
    // "From your calendar, just now" becomes "From your calendar", followed by the time. If
    // nothing else remains, the time stands alone.
    const lasting = freshnessNote.replace(/[\s,]*\bjust now\b/i, '').trim();
    view.textContent = [lasting, dayAndTime(answeredMs)].filter(Boolean).join(' · ');
  };
  // An answer from two minutes ago changes its line in three minutes; one that is five minutes old
  // or more shows its time at once.
  const freshMs = answeredMs + FRESH_MS - Date.now();
  if (freshMs > 0) setTimeout(showTime, freshMs);
  else showTime();
  return view;
}
