import { createHash } from 'node:crypto';

import type { WholeLine } from './wholeLines.ts';

/** An event as it is sent. */
export interface WireEvent {
  readonly kind: string;
  /** Lets the back end recognise the event. */
  readonly eventId: string;
  /** Epoch milliseconds. */
  readonly ts: number;
  readonly [field: string]: unknown;
}

/**
 * Returns the same id for the same line every time, and a different one for an identical line further
 * on.
 */
export function deriveEventId(source: string, { offset, text }: WholeLine): string {
  return createHash('sha256').update(`${source}:${offset}:${text}`).digest('hex').slice(0, 32);
}
