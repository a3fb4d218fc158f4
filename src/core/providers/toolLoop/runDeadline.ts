import { clampTimerMs } from '../../../shared/env.ts';
import { resolvePositiveIntEnv } from '../../../shared/networkTimeouts.ts';

/** The time that a whole run may take. */
export interface RunDeadline {
  /** Fires when the time is up and stays fired. */
  readonly signal: AbortSignal;
  /** Rejects when the time is up, whatever the work still does then. */
  within<T>(work: Promise<T>): Promise<T>;
  /** What is left of the time now; below 0 once it is up. */
  leftMs(): number;
  /** Stops the clock while somebody else is waited for. */
  excluding<T>(wait: () => Promise<T>): Promise<T>;
  /** The run is over. */
  stop(): void;
}

/** The run's own time was up, not that of one of its requests. */
export class RunTimedOut extends Error {}

/** `what` names the run in the failure, which the classifier of failures must know again. */
export function startRunDeadline(ms: number, what = 'The run'): RunDeadline {
  const controller = new AbortController();
  const { signal } = controller;
  const isLate = new Promise<never>((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason as Error));
  });
  // Not every run waits for it.
  isLate.catch(() => undefined);
  let leftMs = ms;
  let runningSince = 0;
  let timer: NodeJS.Timeout | undefined;
  let waits = 0;
  let isOver = false;

  const run = (): void => {
    runningSince = performance.now();
    if (leftMs === Infinity) return;
    timer = setTimeout(
      () => controller.abort(new RunTimedOut(`${what} timed out after ${ms}ms (hard deadline)`)),
      clampTimerMs(leftMs),
    );
    timer.unref();
  };
  run();

  return {
    signal,
    within: (work) => Promise.race([work, isLate]),
    leftMs: () => (waits === 0 ? leftMs - (performance.now() - runningSince) : leftMs),
    async excluding(wait) {
      if (waits === 0) {
        clearTimeout(timer);
        leftMs -= performance.now() - runningSince;
      }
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

/** The limit that was asked for, else the environment's, else three minutes. */
export function runTimeoutMs(wanted: number | undefined): number {
  if (wanted !== undefined && Number.isFinite(wanted) && wanted > 0) return wanted;
  return resolvePositiveIntEnv(process.env['KELVO_GATHER_HARD_TIMEOUT_MS'], DEFAULT_RUN_TIMEOUT_MS);
}
