/*
 * Builds the elements beside the title and switches them between three states: no meeting yet, one
 * running, one ended. The recorder's changes drive the switch, and its levels move the two meters.
 */
import { duration } from '../times.ts';
import { el, taskButton } from '../ui.ts';
import { createClock } from './clock.ts';
import type { MeetingRecorder } from './meetingRecorder.ts';

/** What stands beside the title: how long the meeting runs, who is heard, and how to end it. */
export function createLiveBar(recorder: MeetingRecorder, startAnother: () => void): HTMLElement[] {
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
  const another = taskButton('New meeting', async () => startAnother(), { className: 'main' });
  // Zero means that no meeting has been seen yet. The value outlives the meeting, because the
  // recorder no longer has one when the length is worked out.
  let startedAt = 0;

  const show = (): void => {
    const { meeting } = recorder;
    for (const each of [clock, farEnd, microphone, stop]) each.hidden = !meeting;
    for (const each of [ended, another]) each.hidden = meeting !== undefined || startedAt === 0;
    // The parentheses are needed: a statement that begins with a brace would be read as a block.
    if (meeting) ({ startedAt } = meeting);
    else if (startedAt > 0) ended.textContent = `Ended after ${duration(Date.now() - startedAt)}`;
  };
  // Sets the first state, since the listener below runs only on a later change.
  show();
  recorder.listen({
    onChange: show,
    onLevels(others, you) {
      // The level reaches the style sheet as a custom property, so a change of level touches no
      // other element.
      farEnd.style.setProperty('--level', String(others));
      microphone.style.setProperty('--level', String(you));
    },
  });
  return [clock, ended, el('div', { className: 'row push' }, farEnd, microphone, stop, another)];
}

/** Only for the eye: who isn't heard is told in words. */
function meter(label: string): HTMLElement {
  return el('span', { className: 'meter', ariaHidden: 'true' }, label, el('i'));
}
