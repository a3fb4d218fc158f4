import { type BridgeCalendarEvent, byStart, toCalendarEvent } from './calendarEvent.ts';
import { RECORD_SEP, UNIT_SEP } from './scripts.ts';

const EVENT_FIELDS = 16;

/** Parses what the list script printed, earliest first. Leaves out records that aren't valid events. */
export function parseCalendarOutput(raw: string | null | undefined): BridgeCalendarEvent[] {
  return parseRecords(raw, EVENT_FIELDS)
    .flatMap((fields) => {
      const [id = '', title = ''] = fields;
      const start = localTime(fields.slice(2, 8));
      const end = localTime(fields.slice(8, 14));
      if (Number.isNaN(start.getTime()) || Number.isNaN(end.getTime())) return [];
      const isAllDay = fields[14] === '1';
      const body = fields[15] ?? '';
      return toCalendarEvent({ id, title, start, end, isAllDay, seriesMasterId: null, body });
    })
    .toSorted(byStart);
}

/** Returns the names that the attendees script printed. */
export function parseAttendeeOutput(raw: string | null | undefined): string[] {
  return (raw ?? '')
    .split(UNIT_SEP)
    .map((name) => name.trim())
    .filter((name) => name !== '');
}

/** Returns the records that have all their fields. */
export function parseRecords(raw: string | null | undefined, fieldCount: number): string[][] {
  return (raw ?? '')
    .split(RECORD_SEP)
    .filter((record) => record.trim() !== '')
    .map((record) => record.split(UNIT_SEP))
    .filter((fields) => fields.length >= fieldCount);
}

/** Returns the integer at the start of a string, or 0. */
export function leadingInteger(text: string | undefined): number {
  return Number.parseInt(text ?? '', 10) || 0;
}

/** Year, month (from 1), day, hours, minutes and seconds in local time. */
function localTime(fields: readonly string[]): Date {
  const [year = 0, month = 0, day = 0, hours = 0, minutes = 0, seconds = 0] =
    fields.map(leadingInteger);
  return new Date(year, month - 1, day, hours, minutes, seconds);
}
