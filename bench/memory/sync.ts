import { openDatabase } from '../../src/memory/database.ts';
import { createLocalStore } from '../../src/memory/localStore.ts';
import { createSyncClient } from '../../src/memory/syncClient.ts';
import { createFetchTransport } from '../../src/memory/syncTransport.ts';
import { percentile, type Report } from '../report.ts';
import { filledPartition, UNSENT_RECORDS } from './partition.ts';

/** How long a pass keeps everything else waiting while many records are queued. */
export async function benchSync(report: Report): Promise<void> {
  const db = openDatabase(await filledPartition());
  const sync = createSyncClient({
    store: createLocalStore(db),
    transport: createFetchTransport({
      syncUrl: 'http://back.end',
      getToken: () => 'token',
      fetch: acceptAll,
    }),
  });
  const longest: number[] = [];
  for (let sent = 0; sent < UNSENT_RECORDS;) {
    const stop = watchEventLoop();
    const { pushed } = await sync.drainOnce();
    longest.push(stop());
    if (pushed === 0) throw new Error(`only ${sent} records were sent`);
    sent += pushed;
  }
  db.close();
  report('sync.block', percentile(longest, 0.95), 'ms');
}

const acceptAll: typeof fetch = async (_url, init) => {
  const body = init?.body as string;
  await new Promise(setImmediate);
  const { records } = JSON.parse(body) as { records: { id: string }[] };
  const reply = JSON.stringify({ acceptedIds: records.map(({ id }) => id) });
  await new Promise(setImmediate);
  return new Response(reply);
};

/** Gives, once stopped, the longest time between two turns of the event loop. */
function watchEventLoop(): () => number {
  let longest = 0;
  let last = performance.now();
  let running = true;
  const turn = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    if (running) setImmediate(turn);
  };
  setImmediate(turn);
  return () => {
    running = false;
    return longest;
  };
}
