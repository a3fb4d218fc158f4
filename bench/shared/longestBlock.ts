/** Returns the longest time, in milliseconds, during which the work blocked the event loop. */
export async function longestBlock(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let turnedAt = performance.now();
  let isOver = false;
  const turn = (): void => {
    const now = performance.now();
    longest = Math.max(longest, now - turnedAt);
    turnedAt = now;
    if (!isOver) setImmediate(turn);
  };
  turn();
  await work();
  isOver = true;
  turn();
  return longest;
}
