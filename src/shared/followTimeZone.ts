import { repeatLater } from './startRepeating.ts';

const CHECK_MS = 60_000;

/**
 * Keeps local times correct when the machine travels. Node reads the system's time zone only once, and
 * again if its own variable for it changes.
 */
export function followTimeZone(checkMs = CHECK_MS): void {
  // If the user has set it, they want that time zone.
  if (process.env['TZ'] !== undefined) return;
  repeatLater(async () => {
    delete process.env['TZ'];
  }, checkMs);
}
