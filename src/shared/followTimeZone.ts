import { repeatLater } from './startRepeating.ts';

const LOOK_MS = 60_000;

/**
 * Keeps local times right on a machine that travels. Node reads the system's time zone once, and again
 * whenever its own variable for it changes.
 */
export function followTimeZone(lookMs = LOOK_MS): void {
  // Whoever has set it wants that one.
  if (process.env['TZ'] !== undefined) return;
  repeatLater(async () => {
    delete process.env['TZ'];
  }, lookMs);
}
