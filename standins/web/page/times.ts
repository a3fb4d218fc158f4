/** As the page's own English has it, whatever the system speaks. */
const LOCALE = 'en-GB';
const CLOCK = new Intl.DateTimeFormat(LOCALE, { hour: '2-digit', minute: '2-digit' });
const WEEKDAY = new Intl.DateTimeFormat(LOCALE, { weekday: 'long' });
const DAY = new Intl.DateTimeFormat(LOCALE, { day: 'numeric', month: 'long' });
const YEAR = new Intl.DateTimeFormat(LOCALE, { year: 'numeric' });

export const clockTime = (ms: number): string => CLOCK.format(ms);

/** "Monday, 11 January", with the year unless it is this one. */
export function dayOf(ms: number, now = Date.now()): string {
  const year = YEAR.format(ms);
  const day = `${WEEKDAY.format(ms)}, ${DAY.format(ms)}`;
  return year === YEAR.format(now) ? day : `${day} ${year}`;
}

export const dayAndTime = (ms: number): string => `${dayOf(ms)}, ${clockTime(ms)}`;

/** "12 minutes", "2 hours". Up to an hour and a half in minutes: rounded, a half would be much. */
export function roughly(ms: number): string {
  const minutes = Math.round(ms / 60_000);
  const [value, unit] = minutes <= 90 ? [minutes, 'minute'] : [Math.round(minutes / 60), 'hour'];
  return `${value} ${unit}${value === 1 ? '' : 's'}`;
}

/** A running time as "4:07" or "1:04:07". */
export function duration(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const two = (value: number): string => String(value).padStart(2, '0');
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor(seconds / 60) % 60;
  return hours > 0
    ? `${hours}:${two(minutes)}:${two(seconds % 60)}`
    : `${minutes}:${two(seconds % 60)}`;
}
