import type { PendingEvent } from './spool.ts';

/** The maximum number of events that the route accepts in one request. */
export const MAX_BATCH_EVENTS = 500;
/** Well below the megabyte above which the back end rejects a request unread. */
export const MAX_BODY_BYTES = 900_000;

const EMPTY_BODY_BYTES = '{"events":[]}'.length;

interface Batch {
  readonly batch: readonly PendingEvent[];
  /** Too large for any request. */
  readonly oversized: readonly PendingEvent[];
  /** Didn't fit in with the others. */
  readonly left: readonly PendingEvent[];
}

export function packBatch(pending: readonly PendingEvent[]): Batch {
  const batch: PendingEvent[] = [];
  const oversized: PendingEvent[] = [];
  const left: PendingEvent[] = [];
  let bytes = EMPTY_BODY_BYTES;
  for (const next of pending) {
    // Includes the comma after it.
    const size = Buffer.byteLength(JSON.stringify(next.event)) + 1;
    if (EMPTY_BODY_BYTES + size > MAX_BODY_BYTES) {
      oversized.push(next);
    } else if (bytes + size > MAX_BODY_BYTES || batch.length === MAX_BATCH_EVENTS) {
      left.push(next);
    } else {
      batch.push(next);
      bytes += size;
    }
  }
  return { batch, oversized, left };
}
