/**
 * Times in the engineer's own time zone. What is stored or compared stays in UTC. Any day or clock time
 * that a person or a model reads comes from here.
 */

/** Indexed like `getDay`. */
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

/** Returns the local day as YYYY-MM-DD. */
export function localDay(date: Date): string {
  const year = String(date.getFullYear()).padStart(4, '0');
  return `${year}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

export function localWeekday(date: Date): Weekday {
  return WEEKDAYS[date.getDay()]!;
}

/** Returns a sentence for prompts: without it, "yesterday" means nothing to a model. */
export function todayIs(date = new Date()): string {
  return `Today is ${localWeekday(date)}, ${localDay(date)}.`;
}

/**
 * Returns local time with the offset in force at that moment, such as 2026-06-01T12:00:00+10:00. Models
 * repeat the clock time that they read, so they never get one in UTC.
 */
export function toLocalISO(date: Date): string {
  const clock = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join(':');
  const ahead = -date.getTimezoneOffset();
  const offset = Math.abs(ahead);
  const sign = ahead >= 0 ? '+' : '-';
  return `${localDay(date)}T${clock}${sign}${two(Math.floor(offset / 60))}:${two(offset % 60)}`;
}

/** Returns the local midnight of the day that is this many calendar days after the given time. */
export function localMidnight(date: Date, daysLater = 0): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + daysLater);
}

function two(number: number): string {
  return String(number).padStart(2, '0');
}
