/*
 * Switches the page between a form that starts a meeting and the meeting itself, with its
 * transcript in the log and its cards and summary in the stage. `shown` is the state that the
 * handlers share, and show() changes it together with the visible parts. The recorder's events
 * then drive the page: a change opens or ends the transcript, and later events fill it in. An
 * ended meeting stays visible until something calls show() again.
 */
import { el } from '../../../src/ui/elements.ts';
import { followEnd } from '../../../src/ui/followEnd.ts';
import { note } from '../../../src/ui/messages.ts';
import { createCardStage } from '../cards/cardStage.ts';
import { createLiveBar } from '../live/liveBar.ts';
import { createLiveProblems } from '../live/liveProblems.ts';
import { createStartForm } from '../live/startForm.ts';
import { createSummaryNote } from '../live/summaryNote.ts';
import type { Place } from '../place.ts';
import { isWordless, type Meeting } from '../transcripts.ts';
import { createTranscriptView } from '../transcriptView.ts';

export const livePlace: Place = {
  id: 'live',
  name: 'Live',
  icon: 'live',
  open({ bar, log, stage, foot }, context) {
    const { recorder, transcripts, isUnattended } = context;
    /** The meeting whose transcript is visible. Undefined while the next meeting is being chosen. */
    let shown: Meeting | undefined;

    const form = createStartForm(context, (choice) =>
      recorder.start(choice).catch((error: unknown) => {
        // If onChange has already replaced the form with the meeting, the form has to come back
        // before the error is passed on to it.
        show(undefined);
        throw error;
      }),
    );
    const transcript = createTranscriptView();
    const before = el('p', { className: 'waiting' });
    const liveProblems = createLiveProblems(context);
    foot.append(liveProblems.element);
    const cards = createCardStage(context, stage, foot);
    const summary = createSummaryNote(context);
    const noCards = el('p', { className: 'after empty quiet' });
    const meeting = el('div', {}, cards.element, noCards, summary);
    // Screen readers don't read it aloud as it grows, because that would drown out the meeting.
    log.ariaLabel = 'Transcript';
    log.tabIndex = 0;
    const newestWords = () => transcript.element.lastElementChild;
    const { more } = followEnd(log, transcript.element, {
      newest: newestWords,
      news: 'Newer words below',
    });
    log.append(transcript.element, before, more);
    stage.append(form.element, meeting);
    // Somebody who has read the last card should see what comes after it. The button isn't shown: the
    // cards have their own, which counts.
    followEnd(stage, meeting, {
      // Until the summary has content, the last card counts as the newest thing in the stage.
      newest: () => summary.lastElementChild ?? cards.element.lastElementChild,
      news: '',
    });

    const title = bar.querySelector('h1');
    const showTitle = (): void => {
      if (title) title.textContent = shown?.event?.title ?? 'Live';
    };
    const show = (next: Meeting | undefined): void => {
      shown = next;
      form.element.hidden = next !== undefined;
      log.hidden = next === undefined;
      meeting.hidden = next === undefined;
      cards.begin(next);
      liveBar.show(next);
      showTitle();
    };
    const refreshForm = (): Promise<void> => form.refresh().catch(note);

    const liveBar = createLiveBar(context, () => {
      show(undefined);
      // refreshForm() handles its own failure, so the form gets the focus even if it couldn't be
      // refreshed.
      void refreshForm().then(() => form.focus());
    });
    bar.append(...liveBar.parts);
    // This has to come after liveBar is assigned, because show() uses that constant and would
    // throw before then.
    show(undefined);

    recorder.listen({
      onChange() {
        const { meeting: current } = recorder;
        noCards.textContent = current
          ? 'Cards appear here when something concerns you.'
          : 'No cards came up in this meeting.';
        // The meeting is over but `shown` keeps it, so its transcript and cards stay readable.
        // Calling show(undefined) here would bring back the form instead.
        if (!current) {
          transcript.end();
          before.textContent = transcript.element.hasChildNodes() ? '' : 'Nobody said anything.';
          liveBar.show(shown);
          return;
        }
        transcript.open(current, true);
        before.textContent = 'The first words appear after about half a minute.';
        show(current);
      },
      onNamed: showTitle,
      onWindow(startMs) {
        before.textContent = '';
        transcript.expect(startMs);
      },
      onNotice(of, part) {
        // Compared by identity, so that late news of an earlier meeting doesn't end up in the
        // transcript of the visible one.
        if (of === shown) transcript.show(part.startMs, part);
      },
      onLeftOut(of) {
        if (of === shown) transcript.leaveOut();
      },
      onTried(tried, startMs, part) {
        if (tried !== shown) return;
        transcript.show(startMs, part);
        // The same silence reads differently over time: "yet" is added while the recorder is still
        // on this meeting. Without a part, or once there are words, the text is cleared.
        const isOn = recorder.meeting === tried;
        const nothing = isOn ? 'Nobody has said anything yet.' : 'Nobody said anything.';
        before.textContent = part && isWordless(tried) ? nothing : '';
      },
    });

    transcripts.stored.then(() => recorder.writeRest()).catch(note);
    if (isUnattended) void refreshForm().then(() => form.element.requestSubmit());
    return ([id], isOpened) => {
      if (isOpened) recorder.writeRest().catch(note);
      cards.open(id);
      liveProblems.checkAgain();
      // A visible meeting hides the form, so there is nothing to refresh then.
      if (!shown) void refreshForm();
    };
  },
};
