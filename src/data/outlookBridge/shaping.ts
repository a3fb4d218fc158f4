import { localDay, localWeekday, toLocalISO, type Weekday } from '../../shared/localTime.ts';
import { cutText } from '../../shared/text.ts';
import type { BridgeCalendarEvent } from './calendarEvent.ts';

export type BridgeEventLike = Pick<
  BridgeCalendarEvent,
  | 'title'
  | 'startAt'
  | 'endAt'
  | 'isAllDay'
  | 'isOnlineMeeting'
  | 'onlineMeetingUrl'
  | 'seriesMasterId'
  | 'organizerEmail'
  | 'bodyPreview'
>;

/**
 * The calendar as a model reads it. It includes the current time, and every time is local and has its
 * weekday, because models repeat what they read and are bad at working out weekdays.
 */
export interface UpcomingMeetingsPayload {
  readonly asOf: {
    readonly date: string;
    readonly dayOfWeek: Weekday;
    readonly localTime: string;
  };
  readonly events: readonly UpcomingMeeting[];
}

interface UpcomingMeeting {
  readonly title: string;
  readonly dayOfWeek: Weekday;
  readonly startAt: string;
  readonly endAt: string;
  readonly isAllDay: boolean;
  readonly isOnlineMeeting: boolean;
  readonly onlineMeetingUrl: string | null;
  readonly isRecurring: boolean;
  readonly organizerEmail: string | null;
  readonly preview: string;
}

const PREVIEW_MAX_CHARS = 200;
const DEFAULT_RANGE_HOURS = 168;

export function shapeUpcomingMeetings(
  events: readonly BridgeEventLike[],
  now: Date,
  limit = 50,
): UpcomingMeetingsPayload {
  return {
    asOf: { date: localDay(now), dayOfWeek: localWeekday(now), localTime: toLocalISO(now) },
    events: events.slice(0, Math.max(limit, 0)).map((event) => {
      const start = new Date(event.startAt);
      return {
        title: event.title,
        dayOfWeek: localWeekday(start),
        startAt: toLocalISO(start),
        endAt: toLocalISO(new Date(event.endAt)),
        isAllDay: event.isAllDay,
        isOnlineMeeting: event.isOnlineMeeting,
        onlineMeetingUrl: event.onlineMeetingUrl,
        isRecurring: event.seriesMasterId !== null,
        organizerEmail: event.organizerEmail,
        preview: cutText(event.bodyPreview ?? '', PREVIEW_MAX_CHARS),
      };
    }),
  };
}

/**
 * Returns the days of the calendar that cover this many hours from now. Today is included completely,
 * even what is over.
 */
export function hoursToDayWindow(rangeHours: unknown): { startDays: number; endDays: number } {
  const hours = typeof rangeHours === 'number' && rangeHours > 0 ? rangeHours : DEFAULT_RANGE_HOURS;
  return { startDays: 0, endDays: Math.max(Math.ceil(hours / 24), 1) };
}
