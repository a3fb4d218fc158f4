import type { CalendarReader } from '../../core/tools/calendarTool.ts';
import type { BridgeCalendarEvent } from '../../data/outlookBridge/calendarEvent.ts';
import { toLocalISO } from '../../shared/localTime.ts';
import { cutText } from '../../shared/text.ts';
import type { BriefingWindow } from './referenceDay.ts';

/** A meeting of the briefed day. `id` and `scheduledAt` make the key under which its briefing is kept. */
export interface BriefingEvent {
  readonly id: string;
  readonly title: string;
  /** Local time with its offset: models repeat the clock time that they read. */
  readonly scheduledAt: string;
  readonly source: 'm365-calendar';
  readonly joinUrl: string | null;
  readonly attendees: readonly string[];
  /** The invite's text. */
  readonly calendarNotes?: string;
  /** Set on occurrences of a series. */
  readonly seriesMasterId: string | null;
}

/** The most meetings that one listing gives: each may cost a model run. */
export const MAX_BRIEFED = 15;
const NOTES_MAX_CHARS = 2000;

/**
 * The meetings of the window's day, earliest first, without all-day events; with `now` also without
 * those that are over. Rejects when the calendar can't be read.
 */
export async function listBriefingEvents(
  calendar: CalendarReader,
  { startDays, endDays }: BriefingWindow,
  { limit = MAX_BRIEFED, now }: { readonly limit?: number; readonly now?: Date } = {},
): Promise<BriefingEvent[]> {
  const events = await calendar.listRange(startDays, endDays);
  // An end that can't be read hides no meeting.
  const isOver = ({ endAt }: BridgeCalendarEvent) => now !== undefined && Date.parse(endAt) <= +now;
  return events
    .filter((event) => !event.isAllDay && !isOver(event))
    .toSorted((a, b) => Date.parse(a.startAt) - Date.parse(b.startAt))
    .slice(0, Math.max(limit, 0))
    .map(toBriefingEvent);
}

/** Whoever shares the kept briefings makes their events here too. */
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
