import { setImmediate as nextTurn } from 'node:timers/promises';

import { repeatLater } from '../../shared/startRepeating.ts';
import type { Collector } from './collector.ts';
import { packBatch } from './packBatch.ts';
import type { PendingEvent, Spool } from './spool.ts';
import type { UplinkTransport } from './transport.ts';
import type { WireEvent } from './wireEvent.ts';

/** What happened to events, in numbers. */
export interface UploadTrace {
  /** Found in the program's files. */
  collected: number;
  sent: number;
  accepted: number;
  /** Rejected, according to the back end. */
  rejected: number;
  /** Dropped because they were too old or too many. */
  expired: number;
  /** Dropped because they were too large for any request. */
  oversized: number;
  failed: boolean;
}

interface Uploader {
  /** Sends everything that is waiting. Overlapping calls share one drain. Never fails. */
  drain(): Promise<UploadTrace>;
  /** Drains regularly, first after one interval. Returns a function that stops it. */
  start(intervalMs?: number): () => void;
}

interface UploaderOptions {
  readonly spool: Spool;
  readonly collector: Collector;
  readonly transport: UplinkTransport;
  /** Updates the engineer's consent. */
  readonly beforeDrain: () => Promise<unknown>;
  /** Returns as much of the event as may be sent right now. */
  readonly asAllowed: (event: WireEvent) => WireEvent;
  readonly now?: (() => number) | undefined;
}

const BATCH_SIZE = 200;
const MAX_AGE_MS = 14 * 24 * 60 * 60 * 1000;
const MAX_ROWS = 20_000;
const INTERVAL_MS = 5 * 60 * 1000;
const MAX_PASSES = 50;
/** Keeps a back end that rejects everything from receiving all of it in each drain. */
const MAX_FRUITLESS_PASSES = 10;

export function createUploader(options: UploaderOptions): Uploader {
  const { spool, collector, transport, beforeDrain, asAllowed, now = Date.now } = options;
  /**
   * Events up to here have had their turn in this drain. Rejected ones don't block those behind them.
   */
  let position = 0;
  let running: Promise<UploadTrace> | undefined;

  /** Adds to the total, and returns whether another pass makes sense. */
  async function pass(total: UploadTrace): Promise<boolean> {
    const collected = await collector.collectOnce();
    total.collected += collected;
    total.expired += await removeAll(() => spool.expire(now() - MAX_AGE_MS));
    total.expired += await removeAll(() => spool.trimToCap(MAX_ROWS));

    // There must be no await between here and the request, or another account could take over.
    const pending = spool.getPending(BATCH_SIZE, position);
    const { batch, oversized, left } = packBatch(
      pending.map(({ seq, event }) => ({ seq, event: asAllowed(event) })),
    );
    if (oversized.length > 0) spool.ack(idsOf(oversized));
    total.oversized += oversized.length;
    if (batch.length === 0) return collected + oversized.length > 0;

    total.sent += batch.length;
    const verdict = await transport.post(batch.map(({ event }) => event));
    if (!verdict) return false;
    const accepted = new Set(verdict.acceptedIds);
    const ids = idsOf(batch).filter((id) => accepted.has(id));
    spool.ack(ids);
    total.accepted += ids.length;
    total.rejected += verdict.rejected;
    position = left[0] ? left[0].seq - 1 : (pending.at(-1)?.seq ?? position);
    return true;
  }

  async function drainAll(): Promise<UploadTrace> {
    const total = { ...NOTHING };
    await beforeDrain().catch(() => undefined);
    try {
      let fruitless = 0;
      for (let passes = 0; passes < MAX_PASSES && fruitless < MAX_FRUITLESS_PASSES; passes += 1) {
        const { sent, accepted } = total;
        if (!(await pass(total))) {
          position = 0;
          break;
        }
        if (total.sent > sent && total.accepted === accepted) fruitless += 1;
      }
    } catch {
      // Everything is still waiting.
      total.failed = true;
      position = 0;
    }
    return total;
  }

  const drain = (): Promise<UploadTrace> => {
    running ??= drainAll().finally(() => (running = undefined));
    return running;
  };
  return {
    drain,
    start(intervalMs = INTERVAL_MS) {
      return repeatLater(drain, intervalMs);
    },
  };
}

const NOTHING: UploadTrace = {
  collected: 0,
  sent: 0,
  accepted: 0,
  rejected: 0,
  expired: 0,
  oversized: 0,
  failed: false,
};

const idsOf = (events: readonly PendingEvent[]): string[] =>
  events.map(({ event }) => event.eventId);

/** Repeats a removal that has a limit per call, and lets other work run in between. */
async function removeAll(removeSome: () => number): Promise<number> {
  let removed = 0;
  for (let some = removeSome(); some > 0; some = removeSome()) {
    removed += some;
    await nextTurn();
  }
  return removed;
}
