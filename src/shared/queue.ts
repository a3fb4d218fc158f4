const forget = (): void => undefined;

/**
 * Returns a function that runs one task at a time, in the order of the calls. A failed task doesn't hold
 * up the others.
 */
export function createQueue(): <Result>(task: () => Promise<Result>) => Promise<Result> {
  let latest = Promise.resolve();
  return (task) => {
    const done = latest.then(task);
    latest = done.then(forget, forget);
    return done;
  };
}
