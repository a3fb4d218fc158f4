/** Each child takes about 135 MB. Runs that somebody is waiting for go before work for later. */
const MAX_FOR_LATER = 5;
const MAX_AT_ONCE = 8;

let running = 0;
const waiting: { readonly limit: number; readonly start: () => void }[] = [];

/** Waits until another child may run. Returns a function to call when it has ended. */
export async function takeChildSlot(isForLater: boolean): Promise<() => void> {
  const limit = isForLater ? MAX_FOR_LATER : MAX_AT_ONCE;
  if (running < limit) running += 1;
  else await new Promise<void>((start) => waiting.push({ limit, start }));
  return () => {
    running -= 1;
    const next = waiting.findIndex((one) => running < one.limit);
    if (next < 0) return;
    running += 1;
    waiting.splice(next, 1)[0]?.start();
  };
}
