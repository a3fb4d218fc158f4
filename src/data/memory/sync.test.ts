/*
 * Runs the sync client on an in-memory record store, first against a local web server and then
 * against stubbed fetch functions that reject batches or send odd replies. Each test appends
 * records, drains, and compares what arrived, what is still unsynced and what was traced. Server,
 * store, token and traces are created anew before each test, and the client keeps its position
 * between drains, so the number of drains in a test matters.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { startWebServer, type WebServer } from '../../../web/server.ts';
import { openDatabase } from './database.ts';
import { createLocalStore, type LocalStore } from './localStore.ts';
import { createSyncClient, type SyncTrace } from './syncClient.ts';
import { createFetchTransport } from './syncTransport.ts';

const SYNC = 'POST /api/desktop/memory/sync';

let web: WebServer;
let store: LocalStore;
let token: string | undefined;
let traces: SyncTrace[];
beforeEach(async () => {
  web = await startWebServer({ port: 0 });
  store = createLocalStore(openDatabase(':memory:'));
  token = web.backEnd.accounts[0]!.token;
  traces = [];
});
afterEach(() => web.close());

const newClient = () =>
  createSyncClient({
    store,
    transport: createFetchTransport({
      webAppUrl: `${web.url}/`,
      // Reads the variable at each call, so a test can take the token away after this setup.
      getToken: async () => token,
    }),
    onTrace: (trace) => traces.push(trace),
  });
const append = (count: number) =>
  Array.from({ length: count }, (_, n) =>
    store.append({ recordType: 'note', userId: 'u', payload: { n, text: 'readable' } }),
  );
const received = () => web.backEnd.recordsOf(web.backEnd.accounts[0]!.id);
const requests = () => web.backEnd.requests.filter((request) => request === SYNC).length;

describe('the sync of records', () => {
  it('sends all records unchanged, in batches, and none twice', async () => {
    const records = append(120);
    const client = newClient();
    expect(await client.drainAll()).toEqual({ pushed: 120, failed: false });
    expect(received()).toEqual(records);
    // The fourth pass finds nothing to send, so it ends the drain without a trace or a request.
    expect(traces.map(({ batchSize }) => batchSize)).toEqual([50, 50, 20]);
    expect(await client.drainAll()).toEqual({ pushed: 0, failed: false });
    expect(requests()).toBe(3);
  });

  it.each(['unreachable', 'unavailable'] as const)(
    'keeps records waiting while the back end is %s',
    async (availability) => {
      append(60);
      const client = newClient();
      web.availability = availability;
      expect(await client.drainAll()).toEqual({ pushed: 0, failed: true });
      // The first failed pass ends the drain and keeps its position, so the next drain begins with
      // the same 50 records.
      expect(traces).toEqual([{ pushed: 0, failed: true, batchSize: 50 }]);
      web.availability = 'up';
      expect(await client.drainAll()).toEqual({ pushed: 60, failed: false });
      expect(received()).toHaveLength(60);
    },
  );

  it('sends one request if nothing is accepted, continues after that batch next time, and comes back to it', async () => {
    const refused = new Set(append(55).map(({ id }) => id));
    append(10);
    web.backEnd.refuses = (record) => refused.has(record['id'] as string);
    const client = newClient();
    expect(await client.drainAll()).toEqual({ pushed: 0, failed: false });
    expect(requests()).toBe(1);
    // Continues after record 50 with 5 refused and 10 accepted records. As something was accepted,
    // another pass follows; it wraps around to the oldest 50, gets nothing accepted and ends the
    // drain.
    expect(await client.drainAll()).toEqual({ pushed: 10, failed: false });
    expect(store.count().unsynced).toBe(55);
    web.backEnd.refuses = () => false;
    expect(await client.drainAll()).toEqual({ pushed: 55, failed: false });
  });

  it('sends nothing without a token', async () => {
    append(60);
    token = undefined;
    expect(await newClient().drainAll()).toEqual({ pushed: 0, failed: false });
    // The pass is still traced with the batch it read, although no request goes out.
    expect(traces).toEqual([{ pushed: 0, failed: false, batchSize: 50 }]);
    expect(requests()).toBe(0);
  });

  it('runs one drain at a time', async () => {
    append(60);
    const client = newClient();
    const running = client.drainAll();
    // The first call marks itself as running before it waits for anything, so this one returns at
    // once.
    expect(await client.drainAll()).toEqual({ pushed: 0, failed: false });
    expect(await running).toEqual({ pushed: 60, failed: false });
    expect(requests()).toBe(2);
  });

  it('never fails, even if something goes wrong on this side', async () => {
    store.db.close();
    const client = newClient();
    // Reading the closed database throws inside the pass, which turns that into a failed result.
    expect(await client.drainOnce()).toEqual({ pushed: 0, failed: true });
    expect(await client.drainAll()).toEqual({ pushed: 0, failed: true });
  });

  it('drains after each interval until it is stopped', async () => {
    append(1);
    const stop = newClient().start(20);
    expect(requests()).toBe(0);
    await vi.waitFor(() => expect(store.count().unsynced).toBe(0));
    stop();
    append(1);
    // Long enough for about three more intervals if the timer were still running.
    await new Promise((resolve) => setTimeout(resolve, 60));
    expect(received()).toHaveLength(1);
  });
});

describe('a batch that the back end rejects as a whole', () => {
  // The numbers in each accepted batch. Rejected attempts aren't recorded.
  let sent: number[][];
  beforeEach(() => {
    sent = [];
  });

  /** A single invalid record makes it reject the batch. */
  const strictClient = (isAcceptable: (n: number) => boolean) =>
    createSyncClient({
      store,
      transport: createFetchTransport({
        webAppUrl: 'http://back.end',
        getToken: async () => 'token',
        fetch: async (_url, init) => {
          const { records } = JSON.parse(init?.body as string) as {
            records: { id: string; payload: { n: number } }[];
          };
          const numbers = records.map(({ payload }) => payload.n);
          if (!numbers.every(isAcceptable)) return new Response('{}', { status: 400 });
          sent.push(numbers);
          return Response.json({ acceptedIds: records.map(({ id }) => id) });
        },
      }),
      onTrace: (trace) => traces.push(trace),
    });
  const unsent = () => store.getUnsynced().map(({ payload }) => (payload as { n: number }).n);

  it('is sent in parts, in order, without the record that is at fault', async () => {
    append(120);
    const client = strictClient((n) => n !== 30);
    // Each rejection ends a drain and halves the batch: 50, 25, 13, 7, 4 and so on, until record
    // 30 is sent alone and skipped. After that the limit doubles again with each accepted batch,
    // up to 50.
    for (let drain = 0; drain < 12; drain += 1) await client.drainAll();
    expect(sent.flat()).toEqual(Array.from({ length: 120 }, (_, n) => n).filter((n) => n !== 30));
    expect(unsent()).toEqual([30]);
    append(1);
    await client.drainAll();
    expect(unsent()).toEqual([30]);
    // A new client begins with the oldest record, so it sends the one that was skipped.
    await strictClient(() => true).drainAll();
    expect(unsent()).toEqual([]);
  });

  it('costs one request at a time, and newer records get their turn', async () => {
    append(12);
    const client = strictClient((n) => n >= 10);
    let drains = 0;
    for (; sent.length === 0; drains += 1) {
      // While nothing is accepted, each drain makes exactly one pass.
      expect(traces).toHaveLength(drains);
      await client.drainAll();
    }
    // Batches of 12, 6, 3, 2 and 1 reject the first record, nine more are rejected singly, and the
    // fifteenth drain reaches number 10.
    expect(drains).toBeLessThan(20);
    await client.drainAll();
    expect(sent.flat()).toEqual([10, 11]);
    expect(unsent()).toHaveLength(10);
  });
});

// A reply that can't be read as an object counts as a failure. A readable one that names no record
// of the batch is merely an answer that accepts nothing.
it.each([
  ['not JSON', 'hello', { pushed: 0, failed: true }],
  ['null', 'null', { pushed: 0, failed: true }],
  ['no list of ids', '{}', { pushed: 0, failed: false }],
  ['unknown ids', '{"acceptedIds":["other",7]}', { pushed: 0, failed: false }],
])('marks nothing as accepted if the reply is %s', async (_, body, expected) => {
  append(1);
  const client = createSyncClient({
    store,
    transport: createFetchTransport({
      webAppUrl: 'http://back.end',
      getToken: async () => 'token',
      fetch: async () => new Response(body),
    }),
  });
  expect(await client.drainAll()).toEqual(expected);
  expect(store.count().unsynced).toBe(1);
});
