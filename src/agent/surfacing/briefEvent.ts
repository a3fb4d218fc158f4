import type { BridgeCalendarEvent } from '../../data/outlookBridge/calendarEvent.ts';
import type { CalendarService } from '../../data/outlookBridge/calendarService.ts';
import type { CaptureStartBriefEvent } from '../../data/prompts/captureStartBriefPrompt.ts';
import { toLocalISO } from '../../shared/localTime.ts';
import { normalizeAttendeeName } from '../asr/roster/calendarNames.ts';

/** People join early, but not this early, or the next slot of a full day would count. */
const BRIEF_IMMINENT_GRACE_MS = 15 * 60_000;

type TimedEvent = Pick<BridgeCalendarEvent, 'startAt' | 'endAt' | 'isAllDay'>;

/**
 * Returns the meeting that a capture belongs to if it starts now: of those in progress, the one that
 * started last; otherwise the next one, if it is about to start.
 */
export function selectBriefEvent<Event extends TimedEvent>(
  events: readonly Event[],
  now: number,
): Event | undefined {
  const timed = events
    .filter(({ isAllDay }) => !isAllDay)
    .map((event) => ({ event, start: Date.parse(event.startAt), end: Date.parse(event.endAt) }))
    .filter(({ start, end }) => Number.isFinite(start) && Number.isFinite(end));
  const inProgress = timed
    .filter(({ start, end }) => start <= now && now < end)
    .toSorted((a, b) => b.start - a.start);
  const imminent = timed
    .filter(({ start }) => start > now && start - now <= BRIEF_IMMINENT_GRACE_MS)
    .toSorted((a, b) => a.start - b.start);
  return [...inProgress, ...imminent][0]?.event;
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
