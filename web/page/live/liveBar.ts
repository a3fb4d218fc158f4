import { el } from '../../../src/ui/elements.ts';
import { taskButton } from '../../../src/ui/tasks.ts';
import type { PlaceContext } from '../place.ts';
import { duration } from '../times.ts';
import type { Meeting } from '../transcripts.ts';
import { createClock } from './clock.ts';

/** Shown next to the title: how long the meeting has lasted, who can be heard, and how to end it. */
interface LiveBar {
  readonly parts: readonly HTMLElement[];
  /** Shows the current meeting or the last one. Undefined while the next one is being chosen. */
  show(meeting: Meeting | undefined): void;
}

export function createLiveBar(
  { recorder, summaries }: PlaceContext,
  startAnother: () => void,
): LiveBar {
  const clock = el(
    'span',
    { className: 'clock' },
    el('span', { className: 'dot' }),
    createClock(recorder),
  );
  const farEnd = meter('Meeting');
  const microphone = meter('You');
  const stop = taskButton('Stop', recorder.stop, { className: 'stop' });
  const ended = el('span', { className: 'quiet' });
  const writing = el('span', { className: 'quiet', role: 'status' });
  const read = el('a', { className: 'button main' }, 'Read the summary');
  const another = taskButton('New meeting', async () => startAnother());
  let over: Meeting | undefined;

  const showSummary = (): void => {
    const state = over && summaries.of(over.id);
    writing.classList.toggle('busy', state === 'writing');
    writing.textContent = state === 'writing' ? 'Writing the summary' : '';
    // It also leads to where the summary will be.
    read.hidden = state === undefined || (typeof state === 'object' && 'problem' in state);
    if (over) read.href = `#meetings/${over.id}`;
  };
  summaries.listen(showSummary);
  recorder.listen({
    onLevels(others, you) {
      farEnd.style.setProperty('--level', String(others));
      microphone.style.setProperty('--level', String(you));
    },
  });
  const buttons = el('div', { className: 'row push' }, farEnd, microphone, stop, read, another);
  return {
    parts: [clock, ended, writing, buttons],
    show(meeting) {
      const isRunning = meeting !== undefined && meeting === recorder.meeting;
      over = isRunning ? undefined : meeting;
      for (const each of [clock, farEnd, microphone, stop]) each.hidden = !isRunning;
      for (const each of [ended, another]) each.hidden = !over;
      if (over) ended.textContent = `Ended after ${duration(recorder.lastedMs())}`;
      showSummary();
    },
  };
}

/** Only visual, because words say who can't be heard. */
function meter(label: string): HTMLElement {
  return el('span', { className: 'meter', ariaHidden: 'true' }, label, el('i'));
}
