import { clampTimerMs } from './env.ts';

/**
 * Starts the task now and then after each interval, however long it takes, until the stop that it gives.
 * It keeps no process alive. The task handles its own failures.
 */
export function startRepeating(task: () => Promise<unknown>, intervalMs: number): () => void {
  void task();
  return repeatLater(task, intervalMs);
}

/** The same for a task whose first time comes after an interval, or is somebody else's to start. */
export function repeatLater(task: () => Promise<unknown>, intervalMs: number): () => void {
  const timer = setInterval(() => void task(), clampTimerMs(intervalMs));
  timer.unref();
  return () => clearInterval(timer);
}
