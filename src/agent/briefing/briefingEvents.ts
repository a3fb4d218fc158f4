import type { CalendarReader } from '../../core/tools/calendarTool.ts';
import type { BridgeCalendarEvent } from '../../data/outlookBridge/calendarEvent.ts';
import { toLocalISO } from '../../shared/localTime.ts';
import { cutText } from '../../shared/text.ts';
import type { BriefingWindow } from './referenceDay.ts';

/** A meeting of the briefed day. Its briefing is stored under `id` and `scheduledAt`. */
export interface BriefingEvent {
  readonly id: string;
  readonly title: string;
  /** Local time with its offset, because models repeat the time that they read. */
  readonly scheduledAt: string;
  readonly source: 'm365-calendar';
  readonly joinUrl: string | null;
  readonly attendees: readonly string[];
  /** The text of the invitation. */
  readonly calendarNotes?: string;
  /** Set on occurrences of a series. */
  readonly seriesMasterId: string | null;
}

/** The maximum number of meetings in a day's list. Each of them may cost a model run. */
export const MAX_BRIEFED = 15;
const NOTES_MAX_CHARS = 2000;

/**
 * Returns the meetings of the window's day, sorted by start, without all-day events. If `now` is given,
 * also leaves out those that are over. Rejects if the calendar can't be read.
 */
export async function listBriefingEvents(
  calendar: CalendarReader,
  { startDays, endDays }: BriefingWindow,
  { limit = MAX_BRIEFED, now }: { readonly limit?: number; readonly now?: Date } = {},
): Promise<BriefingEvent[]> {
  const events = await calendar.listRange(startDays, endDays);
  // A meeting is never hidden because its end can't be read.
  const isOver = ({ endAt }: BridgeCalendarEvent) => now !== undefined && Date.parse(endAt) <= +now;
  return events
    .filter((event) => !event.isAllDay && !isOver(event))
    .toSorted((a, b) => Date.parse(a.startAt) - Date.parse(b.startAt))
    .slice(0, Math.max(limit, 0))
    .map(toBriefingEvent);
}

/** Anything that shares the stored briefings must create its events with this function. */
export function toBriefingEvent(event: BridgeCalendarEvent): BriefingEvent {
  const { id, title, startAt, onlineMeetingUrl, attendeeEmails, bodyPreview, seriesMasterId } =
    event;
  return {
    id: id.trim() === '' ? `${title}@${startAt}` : id,
    title,
    scheduledAt: toLocalISO(new Date(startAt)),
    source: 'm365-calendar',
    joinUrl: onlineMeetingUrl,
    attendees: attendeeEmails,
    ...(bodyPreview === '' ? {} : { calendarNotes: cutText(bodyPreview, NOTES_MAX_CHARS) }),
    seriesMasterId,
  };
}
