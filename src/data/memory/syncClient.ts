import { repeatLater } from '../../shared/startRepeating.ts';
import type { LocalStore, MemoryRecord } from './localStore.ts';
import type { SyncTransport, SyncVerdict } from './syncTransport.ts';

export interface SyncResult {
  /** Records that the back end accepted. */
  readonly pushed: number;
  /** Something went wrong on the way. What is left is sent another time. */
  readonly failed: boolean;
}

/** One pass, content-free. */
export interface SyncTrace extends SyncResult {
  /** Records that were sent. */
  readonly batchSize: number;
}

/** Mirrors a record log to the back end, trailing it. Nothing here ever fails its caller. */
export interface SyncClient {
  /** Sends the oldest records that the back end has not accepted. */
  drainOnce(): Promise<SyncResult>;
  /** Sends on as long as the back end accepts something. Does nothing while one runs. */
  drainAll(): Promise<SyncResult>;
  /** Drains at each interval, the first time after one, and gives what stops it. */
  start(intervalMs?: number): () => void;
}

export interface SyncClientOptions {
  readonly store: Pick<LocalStore, 'getUnsynced' | 'markSynced'>;
  readonly transport: SyncTransport;
  readonly batchSize?: number;
  /** Told of each pass that had something to send. */
  readonly onTrace?: (trace: SyncTrace) => void;
}

/** Where a pass begins, and how much it sends at most. */
interface Span {
  readonly afterSeq: number;
  readonly limit: number;
}

interface Pass extends SyncResult {
  /** What the pass after it sends, also in a later drain. */
  readonly next: Span;
}

const BATCH_SIZE = 50;
const INTERVAL_MS = 30_000;

export function createSyncClient(options: SyncClientOptions): SyncClient {
  const { store, transport, batchSize: maxLimit = BATCH_SIZE, onTrace } = options;
  const oldest: Span = { afterSeq: 0, limit: maxLimit };
  let draining = false;
  /** Each drain goes on where the last one ended, so refused records don't hold up those after them. */
  let next = oldest;

  /** After the newest records come the oldest again. */
  function read({ afterSeq, limit }: Span): MemoryRecord[] {
    const batch = store.getUnsynced({ afterSeq, limit });
    return batch.length === 0 && afterSeq > 0 ? store.getUnsynced({ limit }) : batch;
  }

  async function pass(span: Span): Promise<Pass> {
    let batchSize = 0;
    let result: Pass;
    try {
      const batch = read(span);
      batchSize = batch.length;
      if (batchSize === 0) return { pushed: 0, failed: false, next: oldest };
      result = settle(batch, await transport.push(batch), span);
    } catch {
      result = { pushed: 0, failed: true, next: span };
    }
    onTrace?.({ pushed: result.pushed, failed: result.failed, batchSize });
    return result;
  }

  function settle(batch: readonly MemoryRecord[], verdict: SyncVerdict, span: Span): Pass {
    if (!verdict) return { pushed: 0, failed: false, next: span };
    const { limit } = span;
    const [firstSeq = 0, lastSeq = firstSeq] = [batch[0]?.seq, batch.at(-1)?.seq];
    if (verdict === 'refused') {
      // One record is enough for that: smaller batches find it, and the next drain steps past it.
      const rest =
        batch.length === 1
          ? { afterSeq: lastSeq, limit }
          : { afterSeq: firstSeq - 1, limit: Math.ceil(batch.length / 2) };
      return { pushed: 0, failed: true, next: rest };
    }
    const accepted = new Set(verdict);
    const ids = batch.map(({ id }) => id).filter((id) => accepted.has(id));
    store.markSynced(ids);
    const following = { afterSeq: lastSeq, limit: Math.min(limit * 2, maxLimit) };
    return { pushed: ids.length, failed: false, next: following };
  }

  /** Ends with the first pass in which nothing is accepted: that may be so of everything. */
  async function drainAll(): Promise<SyncResult> {
    if (draining) return { pushed: 0, failed: false };
    draining = true;
    try {
      let pushed = 0;
      let result: Pass;
      do {
        result = await pass(next);
        next = result.next;
        pushed += result.pushed;
      } while (result.pushed > 0);
      return { pushed, failed: result.failed };
    } finally {
      draining = false;
    }
  }

  return {
    async drainOnce() {
      const { pushed, failed } = await pass(oldest);
      return { pushed, failed };
    },
    drainAll,
    start(intervalMs = INTERVAL_MS) {
      return repeatLater(drainAll, intervalMs);
    },
  };
}
