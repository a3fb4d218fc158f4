/** Calls back once the process that started this one has ended. */
export function onParentGone(listener: () => void, parent = process.ppid): void {
  const watch = setInterval(() => {
    if (process.ppid === parent) return;
    clearInterval(watch);
    listener();
  }, 500).unref();
}
