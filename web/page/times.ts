/** The page's own English, whatever language the system uses. */
const LOCALE = 'en-GB';

const formats = new Map<string, Intl.DateTimeFormat>();

/**
 * Creating a format takes far longer than using it, and a list may show a thousand times. But each
 * format keeps the time zone in which it was created, so they are only kept while the page is drawn.
 */
function format(ms: number, parts: Intl.DateTimeFormatOptions): string {
  if (formats.size === 0) setTimeout(() => formats.clear());
  const key = Object.entries(parts).join();
  let made = formats.get(key);
  if (!made) formats.set(key, (made = new Intl.DateTimeFormat(LOCALE, parts)));
  return made.format(ms);
}

export const clockTime = (ms: number): string => format(ms, { hour: '2-digit', minute: '2-digit' });

/** For example "Monday, 11 January", with the year unless it is the current one. */
export function dayOf(ms: number, now = Date.now()): string {
  const year = new Date(ms).getFullYear();
  const day = `${format(ms, { weekday: 'long' })}, ${format(ms, { day: 'numeric', month: 'long' })}`;
  return year === new Date(now).getFullYear() ? day : `${day} ${year}`;
}

export const dayAndTime = (ms: number): string => `${dayOf(ms)}, ${clockTime(ms)}`;

/**
 * For example "12 minutes" or "2 hours". Uses minutes up to an hour and a half, because half an hour is
 * too much to round away.
 */
export function roughly(ms: number): string {
  const minutes = Math.round(ms / 60_000);
  const [value, unit] = minutes <= 90 ? [minutes, 'minute'] : [Math.round(minutes / 60), 'hour'];
  return `${value} ${unit}${value === 1 ? '' : 's'}`;
}

/**
 * Returns a function that says for how long something has lasted. It doesn't go back if the computer's clock
 * is set back between two calls.
 */
export function timeSince(startMs: number): () => number {
  let latest = startMs;
  let setBackMs = 0;
  return () => {
    const now = Date.now();
    setBackMs += Math.max(0, latest - now);
    latest = now;
    return now + setBackMs - startMs;
  };
}

/** For example "4:07" or "1:04:07". */
export function duration(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const two = (value: number): string => String(value).padStart(2, '0');
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor(seconds / 60) % 60;
  return hours > 0
    ? `${hours}:${two(minutes)}:${two(seconds % 60)}`
    : `${minutes}:${two(seconds % 60)}`;
}
