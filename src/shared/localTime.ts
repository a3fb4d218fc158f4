/**
 * Times as the engineer lives them, in the machine's time zone. What is stored or compared stays in
 * UTC; what a person or a model reads by day or by clock comes from here.
 */

/** Indexed as `getDay` counts. */
export const WEEKDAYS = [
  'Sunday',
  'Monday',
  'Tuesday',
  'Wednesday',
  'Thursday',
  'Friday',
  'Saturday',
] as const;

export type Weekday = (typeof WEEKDAYS)[number];

/** The local day as YYYY-MM-DD. */
export function localDay(date: Date): string {
  const year = String(date.getFullYear()).padStart(4, '0');
  return `${year}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

export function localWeekday(date: Date): Weekday {
  return WEEKDAYS[date.getDay()]!;
}

/**
 * Local time with the offset in force at that instant, as 2026-06-01T12:00:00+10:00. Models repeat
 * the clock time that they read, so they never get one in UTC.
 */
export function toLocalISO(date: Date): string {
  const clock = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join(':');
  const ahead = -date.getTimezoneOffset();
  const offset = Math.abs(ahead);
  const sign = ahead >= 0 ? '+' : '-';
  return `${localDay(date)}T${clock}${sign}${two(Math.floor(offset / 60))}:${two(offset % 60)}`;
}

/** Local midnight of the day that lies so many calendar days after the given instant's. */
export function localMidnight(date: Date, daysLater = 0): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + daysLater);
}

function two(number: number): string {
  return String(number).padStart(2, '0');
}
