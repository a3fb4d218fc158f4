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
  /** Offers the back end every record that it has not accepted. Does nothing while one runs. */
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

/** What a pass sends. */
interface Span {
  readonly afterSeq: number;
  readonly limit: number;
}

interface Pass extends SyncResult {
  /** None when the drain ends here. */
  readonly next?: Span | undefined;
}

const BATCH_SIZE = 50;
const INTERVAL_MS = 30_000;
/** So that a back end that refuses everything isn't asked about each record at each drain. */
const MAX_FRUITLESS_PASSES = 20;

export function createSyncClient(options: SyncClientOptions): SyncClient {
  const { store, transport, batchSize: maxLimit = BATCH_SIZE, onTrace } = options;
  let draining = false;
  /** Where fruitless passes ended the last drain. Refused records block nothing that comes after. */
  let resumeAfterSeq = 0;

  async function pass(span: Span): Promise<Pass> {
    let batchSize = 0;
    let result: Pass;
    try {
      const batch = store.getUnsynced(span);
      batchSize = batch.length;
      if (batchSize === 0) return { pushed: 0, failed: false };
      result = settle(batch, await transport.push(batch), span);
    } catch {
      result = { pushed: 0, failed: true };
    }
    onTrace?.({ pushed: result.pushed, failed: result.failed, batchSize });
    return result;
  }

  function settle(batch: readonly MemoryRecord[], verdict: SyncVerdict, span: Span): Pass {
    const { afterSeq, limit } = span;
    const lastSeq = batch.at(-1)?.seq ?? afterSeq;
    if (verdict === 'refused') {
      // One record is enough for that: smaller batches find it, and the drain steps past it.
      const next =
        batch.length === 1
          ? { afterSeq: lastSeq, limit }
          : { afterSeq, limit: Math.ceil(batch.length / 2) };
      return { pushed: 0, failed: true, next };
    }
    const accepted = new Set(verdict);
    const ids = batch.map(({ id }) => id).filter((id) => accepted.has(id));
    store.markSynced(ids);
    const next = verdict && { afterSeq: lastSeq, limit: Math.min(limit * 2, maxLimit) };
    return { pushed: ids.length, failed: false, next };
  }

  async function drainAll(): Promise<SyncResult> {
    if (draining) return { pushed: 0, failed: false };
    draining = true;
    try {
      let pushed = 0;
      let failed = false;
      let fruitless = 0;
      let span: Span | undefined = { afterSeq: resumeAfterSeq, limit: maxLimit };
      while (span && fruitless < MAX_FRUITLESS_PASSES) {
        const result = await pass(span);
        pushed += result.pushed;
        failed ||= result.failed;
        if (result.pushed === 0) fruitless += 1;
        span = result.next;
      }
      resumeAfterSeq = span?.afterSeq ?? 0;
      return { pushed, failed };
    } finally {
      draining = false;
    }
  }

  return {
    async drainOnce() {
      const { pushed, failed } = await pass({ afterSeq: 0, limit: maxLimit });
      return { pushed, failed };
    },
    drainAll,
    start(intervalMs = INTERVAL_MS) {
      return repeatLater(drainAll, intervalMs);
    },
  };
}
