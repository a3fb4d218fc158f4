import { clampTimerMs } from '../../../shared/env.ts';
import { resolvePositiveIntEnv } from '../../../shared/networkTimeouts.ts';

/** The time that a whole run may take. */
export interface RunDeadline {
  /** Aborts when the time is up. */
  readonly signal: AbortSignal;
  /** Rejects when the time is up, even if the work continues. */
  within<T>(work: Promise<T>): Promise<T>;
  /** Returns how much time is left. Negative once it is up. */
  leftMs(): number;
  /** Leaves at most this much time. */
  limitTo(ms: number): void;
  /** Stops the clock while waiting for somebody else. */
  excluding<T>(wait: () => Promise<T>): Promise<T>;
  /** Call this when the run is over. */
  stop(): void;
}

/** The time limit of the whole run has passed, not that of a single request. */
export class RunTimedOut extends Error {}

/** `what` is the run's name in the error message. `classifyLlmError` must recognise that message. */
export function startRunDeadline(ms: number, what = 'The run'): RunDeadline {
  const controller = new AbortController();
  const { signal } = controller;
  const isLate = new Promise<never>((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason as Error));
  });
  // Not every run awaits this promise.
  isLate.catch(() => undefined);
  let leftMs = ms;
  let limit = ms;
  let runningSince = 0;
  let timer: NodeJS.Timeout | undefined;
  let waits = 0;
  let isOver = false;

  const pause = (): void => {
    clearTimeout(timer);
    leftMs -= performance.now() - runningSince;
  };
  const run = (): void => {
    runningSince = performance.now();
    if (leftMs === Infinity) return;
    timer = setTimeout(
      () => controller.abort(new RunTimedOut(`${what} timed out after ${limit}ms (hard deadline)`)),
      clampTimerMs(leftMs),
    );
    timer.unref();
  };
  run();

  return {
    signal,
    within: (work) => Promise.race([work, isLate]),
    leftMs: () => (waits === 0 ? leftMs - (performance.now() - runningSince) : leftMs),
    limitTo(limitMs) {
      if (waits === 0) pause();
      if (limitMs < leftMs) leftMs = limit = limitMs;
      if (waits === 0 && !isOver) run();
    },
    async excluding(wait) {
      if (waits === 0) pause();
      waits += 1;
      try {
        return await wait();
      } finally {
        waits -= 1;
        if (waits === 0 && !isOver) run();
      }
    },
    stop() {
      isOver = true;
      clearTimeout(timer);
    },
  };
}

const DEFAULT_RUN_TIMEOUT_MS = 180_000;

/** Returns the requested limit, or the environment's, or three minutes. */
export function runTimeoutMs(requestedMs: number | undefined): number {
  if (requestedMs !== undefined && Number.isFinite(requestedMs) && requestedMs > 0)
    return requestedMs;
  return resolvePositiveIntEnv(process.env['KELVO_GATHER_HARD_TIMEOUT_MS'], DEFAULT_RUN_TIMEOUT_MS);
}
