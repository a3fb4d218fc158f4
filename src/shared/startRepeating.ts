import { clampTimerMs } from './env.ts';

/**
 * Starts the task now, and again after each interval, however long it takes. Returns a function that
 * stops it. Doesn't keep the process alive. The task handles its own failures.
 */
export function startRepeating(task: () => Promise<unknown>, intervalMs: number): () => void {
  void task();
  return repeatLater(task, intervalMs);
}

/** Like `startRepeating`, but the task first runs after one interval. */
export function repeatLater(task: () => Promise<unknown>, intervalMs: number): () => void {
  const timer = setInterval(() => void task(), clampTimerMs(intervalMs));
  timer.unref();
  return () => clearInterval(timer);
}
