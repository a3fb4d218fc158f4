import { syncBuiltinESMExports } from 'node:module';
import timersPromises from 'node:timers/promises';

import { onTestFinished, vi } from 'vitest';

/**
 * Until the test ends, time limits only pass when the test says so (`vi.advanceTimersByTime`), however
 * busy the machine is. Each attempt of `vi.waitFor` lets 50 ms pass.
 */
export function holdTimers(): void {
  const { setTimeout: realWait } = timersPromises;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Vitest doesn't replace this one. Abort signals have no effect on it.
  replaceWait((ms, value) => new Promise((resolve) => setTimeout(() => resolve(value!), ms)));
  onTestFinished(() => {
    vi.useRealTimers();
    replaceWait(realWait);
  });
}

/**
 * Like `holdTimers`, but the program's waits take no time, and time limits that are running count them in
 * full.
 */
export function passWaits(): void {
  holdTimers();
  replaceWait((ms, value) => {
    vi.advanceTimersByTime(ms ?? 0);
    return Promise.resolve(value!);
  });
}

/**
 * Until the test ends, the program's waits take no time, such as those before it sends a request again.
 * Time limits are real.
 */
export function skipWaits(): void {
  const { setTimeout: realWait } = timersPromises;
  replaceWait((_ms, value) => timersPromises.setImmediate(value!));
  onTestFinished(() => replaceWait(realWait));
}

function replaceWait(wait: typeof timersPromises.setTimeout): void {
  timersPromises.setTimeout = wait;
  // Updates modules that import it by name.
  syncBuiltinESMExports();
}
