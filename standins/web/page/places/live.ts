/*
 * Shows a meeting while it is recorded, and before that the form that starts one. The recorder
 * drives the view: its callbacks set `shown`, fill the transcript, findings, summary and troubles,
 * and `show` then derives from `shown` and `recorder.meeting` what is visible. Everything is built
 * once; coming back into view only refreshes the form. The listener is registered before leftover
 * windows are tried, so that what comes of them can be told here.
 */
import { followEnd } from '../followEnd.ts';
import { createClock } from '../live/clock.ts';
import { createFindings } from '../live/findings.ts';
import { createStartForm } from '../live/startForm.ts';
import { createTroubles } from '../live/troubles.ts';
import type { Place } from '../place.ts';
import { duration } from '../times.ts';
import { isWordless, type Meeting } from '../transcripts.ts';
import { createTranscriptView } from '../transcriptView.ts';
import { el, fill, quiet, reasonOf, taskButton } from '../ui.ts';

export const livePlace: Place = {
  id: 'live',
  name: 'Live',
  icon: 'live',
  open({ bar, log, stage, foot }, context) {
    const { recorder, isUnattended } = context;
    /** Whose transcript is in view; none while the next one is chosen. */
    let shown: Meeting | undefined;

    // Starting doesn't switch the view by itself; that happens in `onChange`, once the recorder
    // has a meeting.
    const form = createStartForm(context, (choice) => recorder.start(choice));
    const transcript = createTranscriptView();
    const findings = createFindings();
    const troubles = createTroubles();
    const before = el('p', { className: 'waiting' });
    const summary = el('div', { className: 'after', role: 'status' });
    const meeting = el(
      'div',
      {},
      findings.element,
      el('p', { className: 'after empty quiet' }, 'What concerns you appears here.'),
      summary,
    );
    log.role = 'log';
    log.ariaLabel = 'Transcript';
    log.append(transcript.element, before, followEnd(log, transcript.element, 'Newer words below'));
    stage.append(form.element, meeting);
    foot.append(troubles.element);

    const clock = el(
      'span',
      { className: 'clock' },
      el('span', { className: 'dot' }),
      createClock(recorder),
    );
    const farEnd = meter('Meeting');
    const microphone = meter('You');
    const ended = el('span', { className: 'quiet' });
    const stop = taskButton('Stop', recorder.stop, { className: 'stop' });
    const another = taskButton('New meeting', async () => showStart(), { className: 'main' });
    const controls = el('div', { className: 'row push' }, farEnd, microphone, stop, another);
    bar.append(clock, ended, controls);

    // Tells three states apart: no `shown` gives the form, a meeting in the recorder gives clock,
    // meters and Stop, and a `shown` meeting that is over gives its length and "New meeting". Call
    // it after each change to `shown`.
    const show = (): void => {
      const isRecording = recorder.meeting !== undefined;
      const isStart = shown === undefined;
      // Read before anything is hidden, because hiding the focused element can send the focus to
      // the body.
      const hadFocus =
        bar.contains(document.activeElement) || stage.contains(document.activeElement);
      form.element.hidden = !isStart;
      log.hidden = isStart;
      meeting.hidden = isStart;
      for (const each of [clock, farEnd, microphone, stop]) each.hidden = !isRecording;
      for (const each of [ended, another]) each.hidden = isStart || isRecording;
      // What had the focus may be gone; the keyboard goes on from the place's beginning.
      if (hadFocus && document.activeElement === document.body) bar.parentElement?.focus();
    };

    const showStart = (): void => {
      shown = undefined;
      show();
      form.refresh().catch(note);
      form.element.querySelector<HTMLElement>('input:checked')?.focus();
    };

    recorder.listen({
      onChange() {
        const { meeting: current } = recorder;
        // `shown` outlives the recording: when the recorder has no meeting any more, the
        // transcript stays readable until "New meeting" is pressed.
        if (current) {
          shown = current;
          transcript.open(current);
          findings.show(current);
          summary.replaceChildren();
          before.textContent = 'The first words appear after about half a minute.';
        } else if (shown) {
          ended.textContent = `Ended after ${duration(Date.now() - shown.startedAt)}`;
          // A meeting that could not start has none.
          if (!transcript.element.hasChildNodes()) shown = undefined;
        }
        // Both concern the sound of one recording, so they end with any change. The trouble
        // `waiting` stays, as parts can still be unwritten after the meeting.
        for (const kind of ['farEnd', 'microphone']) troubles.end(kind);
        show();
      },
      onWindow: transcript.expect,
      onTried(tried, startMs, part) {
        // Windows of another meeting can be tried too, such as those left from earlier; their
        // words don't belong in this transcript.
        if (tried !== shown) return;
        transcript.show(startMs, part);
        findings.show(tried);
        before.textContent = isWordless(tried) ? 'Nobody has said anything yet.' : '';
      },
      onLevels(others, you) {
        farEnd.style.setProperty('--level', String(others));
        microphone.style.setProperty('--level', String(you));
      },
      onFarEndLost(shareAgain) {
        const again = taskButton('Share again', async () => {
          await shareAgain();
          troubles.end('farEnd');
        });
        troubles.say('farEnd', 'The others are not heard any more.', 'You still are.', again);
      },
      onMicrophone(isHeard) {
        if (isHeard) troubles.end('microphone');
        else troubles.say('microphone', 'You are not heard any more.', 'Plug in a microphone.');
      },
      onWaiting(windows, reason) {
        // Zero clears the message. Otherwise the count chooses the wording: 1 gives "One part is
        // not written down yet.", 3 gives "3 parts are not written down yet."
        if (windows === 0) {
          troubles.end('waiting');
          return;
        }
        troubles.say(
          'waiting',
          `${windows === 1 ? 'One part is' : `${windows} parts are`} not written down yet.`,
          reason,
          taskButton('Try again', recorder.writeRest),
          taskButton('Leave out', recorder.dropRest, { className: 'plain' }),
        );
      },
      onSummary(over, outcome) {
        // A summary may be finished when another meeting, or the form, is already in view.
        if (over !== shown) return;
        // No outcome means that writing goes on. A `failure` means that there is no summary, and
        // an empty one that no reason is known, so the colon is left out. With `failure` undefined
        // the summary can be read.
        if (!outcome) fill(summary, el('p', { className: 'quiet busy' }, 'Writing the summary'));
        else if (outcome.failure !== undefined) {
          const why = outcome.failure === '' ? '' : `: ${outcome.failure}`;
          fill(summary, quiet(`This meeting has no summary yet${why}.`));
        } else {
          fill(summary, quiet(el('a', { href: `#meetings/${over.id}` }, 'Read the summary')));
        }
      },
    });

    showStart();
    recorder.writeRest().catch(note);
    if (isUnattended) {
      // The form is submitted only after its refresh, so that the choices are there.
      // `requestSubmit` raises the submit event as a click would, which `submit` doesn't.
      form
        .refresh()
        .then(() => form.element.requestSubmit())
        .catch(note);
    }
    return () => {
      // With a meeting in view the form is hidden, and `showStart` refreshes it when it is needed
      // again.
      if (!shown) form.refresh().catch(note);
    };
  },
};

/** Only for the eye: who isn't heard is told in words. */
function meter(label: string): HTMLElement {
  return el('span', { className: 'meter', ariaHidden: 'true' }, label, el('i'));
}

/** For what the place can do without. */
function note(error: unknown): void {
  console.warn(reasonOf(error));
}
