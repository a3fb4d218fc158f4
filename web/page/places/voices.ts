/*
 * Fills a place of the page with the last meeting's transcript and two lists of voices. `open`
 * builds the elements and registers with the recorder; the function it returns opens the latest
 * meeting and refreshes both lists. The recorder's events do the same, but only between meetings
 * and while the stage is visible.
 */
import { el } from '../../../src/ui/elements.ts';
import type { Place } from '../place.ts';
import { createTranscriptView } from '../transcriptView.ts';
import { heardVoices } from '../voices/heardVoices.ts';
import { knownVoices } from '../voices/knownVoices.ts';

export const voicesPlace: Place = {
  id: 'voices',
  name: 'Voices',
  icon: 'voices',
  open({ log, stage }, context) {
    const { recorder, transcripts } = context;
    const lastMeeting = () => transcripts.latest()[0];
    // Refers to `heard` and `known`, which are assigned below, so neither list may call it while
    // it is still being created.
    const refresh = async (): Promise<void> => {
      await Promise.all([heard.refresh(), known.refresh()]);
      // Has to follow the refreshes, because it looks for entries in the list that they have just
      // updated.
      log.hidden = heard.element.querySelector('li') === null;
    };
    const heard = heardVoices(context, lastMeeting, refresh);
    const known = knownVoices(context, refresh);
    /** Shown next to the voices, because what somebody says helps to recognise them. */
    const transcript = createTranscriptView();
    log.hidden = true;
    log.ariaLabel = 'Transcript of the last meeting';
    log.append(transcript.element);
    stage.append(el('div', { className: 'read' }, heard.element, known.element));
    const show = (): void => {
      const meeting = lastMeeting();
      if (meeting) transcript.open(meeting);
      void refresh();
    };
    /** A meeting's last words, and its voices with them, arrive after its end. */
    const showEnded = (): void => {
      if (!recorder.meeting && stage.checkVisibility()) show();
    };
    recorder.listen({
      onChange: showEnded,
      onTried: ({ id }) => id === lastMeeting()?.id && showEnded(),
    });
    return show;
  },
};
