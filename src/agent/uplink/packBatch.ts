import type { PendingEvent } from './spool.ts';

/** What the route takes at once. */
export const MAX_BATCH_EVENTS = 500;
/** Clearly under the megabyte above which the back end turns a request away unread. */
export const MAX_BODY_BYTES = 900_000;

const EMPTY_BODY_BYTES = '{"events":[]}'.length;

export interface Batch {
  readonly batch: readonly PendingEvent[];
  /** No request can ever carry these. */
  readonly oversized: readonly PendingEvent[];
  /** These find no room beside the others. */
  readonly left: readonly PendingEvent[];
}

export function packBatch(pending: readonly PendingEvent[]): Batch {
  const batch: PendingEvent[] = [];
  const oversized: PendingEvent[] = [];
  const left: PendingEvent[] = [];
  let bytes = EMPTY_BODY_BYTES;
  for (const next of pending) {
    // With the comma behind it.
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
