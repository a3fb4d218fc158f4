import type { BridgeCalendarEvent } from '../../data/outlookBridge/calendarEvent.ts';
import type { CalendarService } from '../../data/outlookBridge/calendarService.ts';
import type { CaptureStartBriefEvent } from '../../data/prompts/captureStartBriefPrompt.ts';
import { toLocalISO } from '../../shared/localTime.ts';
import { normalizeAttendeeName } from '../asr/roster/calendarNames.ts';
import { isNearlyOver, selectActiveEvent } from '../asr/roster/currentAttendees.ts';

/** People join early, but not this early, or the next slot of a full day would count. */
const BRIEF_IMMINENT_GRACE_MS = 15 * 60_000;

type TimedEvent = Pick<BridgeCalendarEvent, 'startAt' | 'endAt' | 'isAllDay'>;

/**
 * Returns the meeting that a capture belongs to if it starts now: the one in progress. If there is none,
 * or it is nearly over, the next one counts if it is about to start.
 */
export function selectBriefEvent<Event extends TimedEvent>(
  events: readonly Event[],
  now: number,
): Event | undefined {
  const current = selectActiveEvent(events, now);
  const [next] = events
    .filter(({ isAllDay, startAt, endAt }) => {
      const start = Date.parse(startAt);
      const isImminent = start > now && start - now <= BRIEF_IMMINENT_GRACE_MS;
      return !isAllDay && isImminent && Number.isFinite(Date.parse(endAt));
    })
    .toSorted((a, b) => Date.parse(a.startAt) - Date.parse(b.startAt));
  return current && !(next && isNearlyOver(current, now)) ? current : next;
}

/**
 * Returns that meeting's invitation, or undefined if there is none or the calendar can't be read. Never
 * fails.
 */
export async function resolveCaptureStartBriefContext(
  calendar: Pick<CalendarService, 'listToday' | 'attendeeNamesForEvent'>,
  now: number,
): Promise<CaptureStartBriefEvent | undefined> {
  const event = selectBriefEvent(await calendar.listToday().catch(() => []), now);
  if (!event) return undefined;
  const names = await calendar.attendeeNamesForEvent(event.id).catch(() => []);
  const attendeeNames = new Set(names.map(normalizeAttendeeName).filter((name) => name !== ''));
  const { title, startAt, bodyPreview } = event;
  return {
    title,
    startAt: toLocalISO(new Date(startAt)),
    attendeeNames: [...attendeeNames],
    bodyPreview,
  };
}
