import { errorText } from '../../../shared/errors.ts';
import { uniqueTexts } from '../uniqueTexts.ts';
import { nameFromEmail, normalizeAttendeeName } from './calendarNames.ts';

interface CalendarEvent {
  readonly id: string;
  readonly title: string;
  /** ISO 8601, like the end. */
  readonly startAt: string;
  readonly endAt: string;
  readonly isAllDay: boolean;
}

/** What is read from the engineer's calendar. */
export interface CalendarReads {
  listToday(): Promise<readonly CalendarEvent[]>;
  attendeeNamesForEvent(eventId: string): Promise<readonly string[]>;
  /** Returns an address. The organiser isn't one of the attendees. */
  organizerEmailForEvent?(eventId: string): Promise<string>;
}

const LAST_MINUTES_MS = 5 * 60_000;

/**
 * Returns whether a capture that starts during the event belongs to the next one, because this one is
 * nearly over. Whoever joins a meeting of five minutes at its start has come for that one.
 */
export function isNearlyOver(
  { startAt, endAt }: Pick<CalendarEvent, 'startAt' | 'endAt'>,
  captureStartMs: number,
): boolean {
  const leftMs = Date.parse(endAt) - captureStartMs;
  return leftMs <= LAST_MINUTES_MS && leftMs < captureStartMs - Date.parse(startAt);
}

/** Returns the event that is in progress. If there are several, the one that started last. */
export function selectActiveEvent<Event extends Omit<CalendarEvent, 'id' | 'title'>>(
  events: readonly Event[],
  nowMs: number,
): Event | undefined {
  return events
    .filter(
      ({ startAt, endAt, isAllDay }) =>
        !isAllDay && Date.parse(startAt) <= nowMs && nowMs < Date.parse(endAt),
    )
    .toSorted((a, b) => Date.parse(b.startAt) - Date.parse(a.startAt))[0];
}

/**
 * Returns the people invited to the current meeting. Never rejects. An unplanned call is normal, but a
 * planned meeting without attendees means that the calendar can't be read.
 */
export async function resolveCurrentAttendeeNames(
  calendar: CalendarReads,
  nowMs: number,
  /** Called with the current meeting before its names are read. */
  onEvent?: (event: CalendarEvent) => void,
): Promise<string[]> {
  let event: CalendarEvent | undefined;
  try {
    event = selectActiveEvent(await calendar.listToday(), nowMs);
    if (!event) {
      const time = new Date(nowMs).toISOString();
      console.warn(
        `[AttendeeSeed] no calendar event live at ${time} — roster seeding off for this capture (ad-hoc meeting?)`,
      );
      return [];
    }
    onEvent?.(event);
    const attendees = await calendar.attendeeNamesForEvent(event.id);
    const organizer = await organizerName(calendar, event.id);
    // The organiser comes last: a name that a person typed is better than one made from an address.
    const names = uniqueTexts([...attendees, organizer].map(normalizeAttendeeName));
    if (names.length === 0) {
      console.error(
        `[AttendeeSeed] event ${event.id} ("${event.title}") matched but yielded ZERO attendee names (${attendees.length} raw) — the Outlook attendee read is broken, roster seeding off`,
      );
    }
    return names;
  } catch (error) {
    const which = event ? ` for event ${event.id}` : '';
    console.error(
      `[AttendeeSeed] calendar read FAILED${which} — roster seeding off: ${errorText(error)}`,
    );
    return [];
  }
}

async function organizerName(calendar: CalendarReads, eventId: string): Promise<string> {
  try {
    return nameFromEmail(await calendar.organizerEmailForEvent?.(eventId));
  } catch (error) {
    console.warn(
      `[AttendeeSeed] organiser read failed for ${eventId} — roster may be short one name: ${errorText(error)}`,
    );
    return '';
  }
}
