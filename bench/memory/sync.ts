/*
 * Drains the partition's unsent records pass by pass and reports the 95th percentile of the
 * longest block in each pass. Requests go to `acceptAll`, which confirms every id it receives
 * without using a network.
 */
import { openDatabase } from '../../src/data/memory/database.ts';
import { createLocalStore } from '../../src/data/memory/localStore.ts';
import { createSyncClient } from '../../src/data/memory/syncClient.ts';
import { createFetchTransport } from '../../src/data/memory/syncTransport.ts';
import { percentile } from '../../src/shared/figures.ts';
import type { Report } from '../report.ts';
import { longestBlock } from '../shared/longestBlock.ts';
import { filledPartition, UNSENT_RECORDS } from './partition.ts';

/** How long a pass blocks everything else while many records are waiting. */
export async function benchSync(report: Report): Promise<void> {
  const db = openDatabase(await filledPartition());
  const sync = createSyncClient({
    store: createLocalStore(db),
    transport: createFetchTransport({
      webAppUrl: 'http://back.end',
      getToken: async () => 'token',
      fetch: acceptAll,
    }),
  });
  const longest: number[] = [];
  for (let sent = 0; sent < UNSENT_RECORDS;) {
    let pushed = 0;
    const drain = async () => ({ pushed } = await sync.drainOnce());
    longest.push(await longestBlock(drain));
    // A pass that sends nothing would otherwise repeat forever.
    if (pushed === 0) throw new Error(`only ${sent} records were sent`);
    sent += pushed;
  }
  db.close();
  report('sync.block', percentile(longest, 0.95), 'ms');
}

const acceptAll: typeof fetch = async (_url, init) => {
  const body = init?.body as string;
  // Lets the event loop turn before and after the reply is made, as a real request would.
  // Otherwise the client's work on both sides of the request could merge with the parsing here
  // into one long block.
  await new Promise(setImmediate);
  const { records } = JSON.parse(body) as { records: { id: string }[] };
  const reply = JSON.stringify({ acceptedIds: records.map(({ id }) => id) });
  await new Promise(setImmediate);
  return new Response(reply);
};
