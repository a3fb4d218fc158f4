const TICK_MS = 5_000;
/** A pause that is this much longer than a tick means sleep, not a busy moment. */
const SLEEP_MS = 30_000;

/** Calls back after the machine has slept, when timers stopped but the clock didn't. */
export function watchResume(listener: () => void): void {
  let last = Date.now();
  setInterval(() => {
    const since = Date.now() - last;
    last += since;
    if (since > TICK_MS + SLEEP_MS) listener();
  }, TICK_MS).unref();
}
