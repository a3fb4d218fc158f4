/** Returns a new id for all events and traces of one model run. */
export function newRunId(now: () => number = Date.now): string {
  const random = Math.floor(Math.random() * 1_000_000);
  return `run_${now().toString(36)}_${random.toString(36)}`;
}
