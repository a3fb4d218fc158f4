/** How long a meeting's sound may be held back. */
const A_MOMENT_MS = 2000;

/** Returns undefined if the task fails, or takes longer than a moment. */
export function withinMoment<Result>(task: Promise<Result>): Promise<Result | undefined> {
  return Promise.race([
    task.catch(() => undefined),
    new Promise<undefined>((resolve) => setTimeout(resolve, A_MOMENT_MS)),
  ]);
}
