import { clampTimerMs } from '../../../shared/env.ts';

/** The time that a whole run may take. */
export interface RunDeadline {
  readonly ms: number;
  /** Fires when the time is up and stays fired. */
  readonly signal: AbortSignal;
  /** Stops the clock while somebody else is waited for. */
  excluding<T>(wait: () => Promise<T>): Promise<T>;
  /** The run is over. */
  stop(): void;
}

export function startRunDeadline(ms: number): RunDeadline {
  const controller = new AbortController();
  let leftMs = clampTimerMs(ms);
  let runningSince = 0;
  let timer: NodeJS.Timeout | undefined;
  let waits = 0;
  let isOver = false;

  const run = (): void => {
    runningSince = performance.now();
    timer = setTimeout(() => controller.abort(), leftMs);
    timer.unref();
  };
  run();

  return {
    ms,
    signal: controller.signal,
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
