/**
 * Returns a function that runs one task at a time, in the order of the calls. A failed task doesn't hold
 * up the others.
 */
export function createQueue(): (task: () => Promise<void>) => Promise<void> {
  let latest = Promise.resolve();
  return (task) => {
    const done = latest.then(task);
    latest = done.catch(() => undefined);
    return done;
  };
}
