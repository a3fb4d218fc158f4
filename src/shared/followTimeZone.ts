import { repeatLater } from './startRepeating.ts';

const CHECK_MS = 60_000;

/** Keeps local times correct when the machine travels. */
export function followTimeZone(): void {
  repeatLater(async () => readTimeZone(), CHECK_MS);
}

/**
 * From now on, local times are in the system's current time zone. Node reads that only once, and again
 * if its own variable for it changes.
 */
export function readTimeZone(): void {
  // If the user has set it, they want that time zone.
  if (process.env['TZ'] === undefined) delete process.env['TZ'];
}
