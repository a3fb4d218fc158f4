import { setImmediate } from 'node:timers/promises';

/**
 * Does long work item by item, and shows its progress. Between items the process can be stopped, and
 * the speaker model's memory for an item is freed, which never happens during uninterrupted work.
 */
export async function mapInPieces<Item, Result>(
  items: readonly Item[],
  what: string,
  work: (item: Item) => readonly Result[],
): Promise<Result[]> {
  const results: Result[] = [];
  for (const [index, item] of items.entries()) {
    await setImmediate();
    results.push(...work(item));
    // Only for people who are watching, so that it doesn't end up in a saved report.
    if (process.stderr.isTTY) process.stderr.write(`\r  ${index + 1}/${items.length} ${what}`);
  }
  if (process.stderr.isTTY && items.length > 0) process.stderr.write('\n');
  return results;
}
