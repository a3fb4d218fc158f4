import { createHash } from 'node:crypto';

import type { WholeLine } from './wholeLines.ts';

/** An event as it goes over the wire. */
export interface WireEvent {
  readonly kind: string;
  /** By which the back end knows it again. */
  readonly eventId: string;
  /** Epoch milliseconds. */
  readonly ts: number;
  readonly [field: string]: unknown;
}

/** The same for the same line each time it is read, and another for an equal line further on. */
export function deriveEventId(source: string, { offset, text }: WholeLine): string {
  return createHash('sha256').update(`${source}:${offset}:${text}`).digest('hex').slice(0, 32);
}
