/** As the page's own English has it, whatever the system speaks. */
const LOCALE = 'en-GB';
const CLOCK = new Intl.DateTimeFormat(LOCALE, { hour: '2-digit', minute: '2-digit' });
const DAY = new Intl.DateTimeFormat(LOCALE, { weekday: 'long', day: 'numeric', month: 'long' });
const YEAR = new Intl.DateTimeFormat(LOCALE, { year: 'numeric' });

export const clockTime = (ms: number): string => CLOCK.format(ms);

/** "Monday, 11 January", with the year unless it is this one. */
export function dayOf(ms: number, now = Date.now()): string {
  const year = YEAR.format(ms);
  return year === YEAR.format(now) ? DAY.format(ms) : `${DAY.format(ms)} ${year}`;
}

export const dayAndTime = (ms: number): string => `${dayOf(ms)}, ${clockTime(ms)}`;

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
