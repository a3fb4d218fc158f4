import { clampTimerMs } from '../shared/env.ts';
import type { LocalStore } from './localStore.ts';
import type { SyncTransport } from './syncTransport.ts';

export interface SyncResult {
  /** Records that the back end accepted. */
  readonly pushed: number;
  /** The sync did not get to its end. */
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

interface Pass extends SyncResult {
  /** The last record that the back end judged: the next pass steps past what it refused. */
  readonly judgedSeq?: number | undefined;
}

const BATCH_SIZE = 50;
const INTERVAL_MS = 30_000;

export function createSyncClient(options: SyncClientOptions): SyncClient {
  const { store, transport, batchSize: limit = BATCH_SIZE, onTrace } = options;
  let draining = false;

  async function pass(afterSeq: number): Promise<Pass> {
    let batchSize = 0;
    let result: Pass;
    try {
      const batch = store.getUnsynced({ limit, afterSeq });
      const last = batch.at(-1);
      if (!last) return { pushed: 0, failed: false };
      batchSize = batch.length;
      const acceptedIds = await transport.push(batch);
      const accepted = new Set(acceptedIds);
      const ids = batch.map(({ id }) => id).filter((id) => accepted.has(id));
      store.markSynced(ids);
      result = { pushed: ids.length, failed: false, judgedSeq: acceptedIds && last.seq };
    } catch {
      result = { pushed: 0, failed: true };
    }
    onTrace?.({ pushed: result.pushed, failed: result.failed, batchSize });
    return result;
  }

  async function drainAll(): Promise<SyncResult> {
    if (draining) return { pushed: 0, failed: false };
    draining = true;
    try {
      let pushed = 0;
      let afterSeq: number | undefined = 0;
      let failed = false;
      while (afterSeq !== undefined) {
        const result = await pass(afterSeq);
        pushed += result.pushed;
        failed = result.failed;
        afterSeq = result.judgedSeq;
      }
      return { pushed, failed };
    } finally {
      draining = false;
    }
  }

  return {
    async drainOnce() {
      const { pushed, failed } = await pass(0);
      return { pushed, failed };
    },
    drainAll,
    start(intervalMs = INTERVAL_MS) {
      const timer = setInterval(() => void drainAll(), clampTimerMs(intervalMs));
      timer.unref();
      return () => clearInterval(timer);
    },
  };
}
