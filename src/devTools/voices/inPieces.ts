import { setImmediate } from 'node:timers/promises';

/**
 * Does long work item by item and shows how far it is. In between the process can be stopped, and what
 * the speaker model held for an item is given back, which it never is in one go.
 */
export async function inPieces<Item, Result>(
  items: readonly Item[],
  what: string,
  work: (item: Item) => readonly Result[],
): Promise<Result[]> {
  const results: Result[] = [];
  for (const [index, item] of items.entries()) {
    await setImmediate();
    results.push(...work(item));
    // Only for whoever watches: a report that is kept holds none of it.
    if (process.stderr.isTTY) process.stderr.write(`\r  ${index + 1}/${items.length} ${what}`);
  }
  if (process.stderr.isTTY && items.length > 0) process.stderr.write('\n');
  return results;
}
