import { repeatLater } from '../../shared/startRepeating.ts';
import type { LocalStore, MemoryRecord } from './localStore.ts';
import type { SyncTransport, SyncVerdict } from './syncTransport.ts';

interface SyncResult {
  /** Records that the back end accepted. */
  readonly pushed: number;
  /** Whether something went wrong on the way. What is left is sent later. */
  readonly failed: boolean;
}

/** One pass, without any content. */
export interface SyncTrace extends SyncResult {
  /** Records that were sent. */
  readonly batchSize: number;
}

/** Copies a record log to the back end, with some delay. None of this ever fails its caller. */
export interface SyncClient {
  /** Sends the oldest records that the back end hasn't accepted. */
  drainOnce(): Promise<SyncResult>;
  /**
   * Sends more for as long as the back end accepts something. Does nothing while another drain is
   * running.
   */
  drainAll(): Promise<SyncResult>;
  /** Drains regularly, first after one interval. Returns a function that stops it. */
  start(intervalMs?: number): () => void;
}

interface SyncClientOptions {
  readonly store: Pick<LocalStore, 'getUnsynced' | 'markSynced'>;
  readonly transport: SyncTransport;
  readonly batchSize?: number;
  /** Called for each pass that had something to send. */
  readonly onTrace?: (trace: SyncTrace) => void;
}

/** Where a pass starts, and how much it sends at most. */
interface Span {
  readonly afterSeq: number;
  readonly limit: number;
}

interface Pass extends SyncResult {
  /** What the next pass sends, which may be in a later drain. */
  readonly next: Span;
}

const BATCH_SIZE = 50;
const INTERVAL_MS = 30_000;

export function createSyncClient(options: SyncClientOptions): SyncClient {
  const { store, transport, batchSize: maxLimit = BATCH_SIZE, onTrace } = options;
  const oldest: Span = { afterSeq: 0, limit: maxLimit };
  let draining = false;
  /**
   * Each drain continues where the last one ended, so rejected records don't hold up those after them.
   */
  let next = oldest;

  /** After the newest records, it starts again with the oldest. */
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
      // A single record may have caused the rejection. Smaller batches find it, and the next drain
      // skips it.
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

  /**
   * Ends with the first pass in which nothing is accepted, because the back end may be rejecting
   * everything.
   */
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
