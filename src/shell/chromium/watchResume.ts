const TICK_MS = 5_000;
/** A pause this much longer than a tick is sleep, not a busy moment. */
const SLEEP_MS = 30_000;

/** Calls back after the machine has slept: timers stand still then, the clock doesn't. */
export function watchResume(listener: () => void): void {
  let last = Date.now();
  setInterval(() => {
    const since = Date.now() - last;
    last += since;
    if (since > TICK_MS + SLEEP_MS) listener();
  }, TICK_MS).unref();
}
