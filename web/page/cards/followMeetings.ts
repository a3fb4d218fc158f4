import { call } from '../bridge.ts';
import type { MeetingRecorder } from '../live/meetingRecorder.ts';
import type { Session } from '../session.ts';
import type { Meeting } from '../transcripts.ts';
import type { LiveCards } from './liveCards.ts';

/** How often the shared screen is checked, if that is switched on. */
const CHECK_MS = 5000;

/** Only a Mac has a real calendar. Elsewhere, the program would find the sample meeting's invitation. */
const hasCalendar = navigator.userAgent.includes('Mac');

/** Has every recorded meeting checked for cards. */
export function followMeetings(
  { bridge }: Session,
  recorder: MeetingRecorder,
  cards: LiveCards,
): void {
  let isPrepared = true;
  let looking: ReturnType<typeof setInterval> | undefined;

  const look = async (meeting: Meeting): Promise<void> => {
    const { fire, enabled } = await call(bridge.screenChange.shouldFire());
    if (!enabled) clearInterval(looking);
    if (fire && recorder.meeting === meeting) cards.checkScreen(meeting);
  };

  recorder.listen({
    onChange() {
      clearInterval(looking);
      const { meeting } = recorder;
      if (!meeting) return;
      cards.begin(meeting);
      isPrepared = false;
      looking = setInterval(() => void look(meeting).catch(() => clearInterval(looking)), CHECK_MS);
    },
    onLevels() {
      const { meeting } = recorder;
      // Not before there is audio, because a meeting that can't start needs no card.
      if (meeting && !isPrepared && (meeting.event || hasCalendar)) cards.prepare(meeting);
      isPrepared = true;
    },
    onTried(meeting, _startMs, part, verdict) {
      if (!part) return;
      cards.checkForTopic(meeting, part, verdict, (of, notice) =>
        recorder.addNotice(meeting, of, notice),
      );
    },
  });
}
