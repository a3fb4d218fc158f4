import { setImmediate as nextTurn } from 'node:timers/promises';

import { repeatLater } from '../../shared/startRepeating.ts';
import type { Collector } from './collector.ts';
import { packBatch } from './packBatch.ts';
import type { PendingEvent, Spool } from './spool.ts';
import type { UplinkTransport } from './transport.ts';
import type { WireEvent } from './wireEvent.ts';

/** What became of events, in numbers. */
export interface UploadTrace {
  /** Found in the program's files. */
  collected: number;
  sent: number;
  accepted: number;
  /** Refused, as the back end counts. */
  rejected: number;
  /** Given up for their age, or because they were too many. */
  expired: number;
  /** Given up because no request could carry them. */
  oversized: number;
  failed: boolean;
}

export interface Uploader {
  /** Sends all that waits. Calls that overlap share one drain. Never fails. */
  drain(): Promise<UploadTrace>;
  /** Drains at each interval, the first time after one, and gives what ends that. */
  start(intervalMs?: number): () => void;
}

export interface UploaderOptions {
  readonly spool: Spool;
  readonly collector: Collector;
  readonly transport: UplinkTransport;
  /** Brings the engineer's consent up to date. */
  readonly beforeDrain: () => Promise<unknown>;
  /** The event as far as it may leave at this moment. */
  readonly asAllowed: (event: WireEvent) => WireEvent;
  readonly now?: (() => number) | undefined;
}

const BATCH_SIZE = 200;
const MAX_AGE_MS = 14 * 24 * 60 * 60 * 1000;
const MAX_ROWS = 20_000;
const INTERVAL_MS = 5 * 60 * 1000;
const MAX_PASSES = 50;
/** So that a back end that refuses everything isn't sent all of it at each drain. */
const MAX_FRUITLESS_PASSES = 10;

export function createUploader(options: UploaderOptions): Uploader {
  const { spool, collector, transport, beforeDrain, asAllowed, now = Date.now } = options;
  /** What waits up to here had its turn in this drain. Refused events block nothing behind them. */
  let position = 0;
  let running: Promise<UploadTrace> | undefined;

  /** Adds to the total, and says whether another pass is of use. */
  async function pass(total: UploadTrace): Promise<boolean> {
    const collected = await collector.collectOnce();
    total.collected += collected;
    total.expired += await removeAll(() => spool.expire(now() - MAX_AGE_MS));
    total.expired += await removeAll(() => spool.trimToCap(MAX_ROWS));

    // From here to the request nothing is waited for: another account may not come in between.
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
      // All that waits is still there.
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

/** Repeats what removes only so much at once, and lets others have their turn in between. */
async function removeAll(removeSome: () => number): Promise<number> {
  let removed = 0;
  for (let some = removeSome(); some > 0; some = removeSome()) {
    removed += some;
    await nextTurn();
  }
  return removed;
}
