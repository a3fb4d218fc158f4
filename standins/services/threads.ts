/*
 * Holds the sample chat as fixed threads, each with its channel and its messages. Dates count back
 * from the day the module loads, and the texts refer to tickets by key, so they have to agree with
 * the sample tickets.
 */
import { CALLUM, daysAgo, HENRIK, MIRA, PRIYA } from './people.ts';

export interface ChatMessage {
  readonly from: { readonly name: string; readonly chatId: string };
  readonly at: Date;
  readonly text: string;
}

/** The first message and its replies. */
export interface ChatThread {
  readonly channel: { readonly id: string; readonly name: string };
  /**
   * The tuple type demands at least one message, so the first can be read without a check for
   * undefined.
   */
  readonly messages: readonly [ChatMessage, ...ChatMessage[]];
}

/**
 * Two threads share this object, so a change to the channel applies to both.
 */
const ORDER_SERVICE = { id: 'C0ORDERS', name: 'order-service' };
const INCIDENTS = { id: 'C0INCIDENT', name: 'incidents' };

/**
 * Messages run from oldest to newest within a thread, but the threads aren't sorted by time: they
 * begin one, eight and two days ago.
 */
export const THREADS: readonly ChatThread[] = [
  {
    channel: INCIDENTS,
    messages: [
      {
        from: CALLUM,
        at: daysAgo(1, 22, 48),
        text: 'The retry worker is sending orders to the warehouse twice. I’m pausing it. Ticket: ORD-430',
      },
      {
        from: PRIYA,
        at: daysAgo(1, 23, 4),
        text: 'Checked the charges: every second one was refused. No customer paid twice.',
      },
      {
        from: CALLUM,
        at: daysAgo(1, 23, 38),
        text: 'Count so far: 40 orders, 11 boxes packed that nobody had ordered. The warehouse is opening them now.',
      },
    ],
  },
  {
    channel: ORDER_SERVICE,
    messages: [
      {
        from: HENRIK,
        at: daysAgo(8, 14, 12),
        text: 'Longer retry delay or idempotency keys? I’d like to settle it before the next release.',
      },
      {
        from: MIRA,
        at: daysAgo(8, 14, 31),
        text: 'The worker’s new table has request_id already. If that were unique, a second attempt would simply be ignored.',
      },
      {
        from: CALLUM,
        at: daysAgo(8, 14, 40),
        text: 'Then somebody has to count the duplicates first. I remember a few hundred from the spring.',
      },
    ],
  },
  {
    channel: ORDER_SERVICE,
    messages: [
      {
        from: MIRA,
        at: daysAgo(2, 17, 50),
        text: 'The new table for retry attempts is in review: ORD-418. I’d like it in Tuesday’s release.',
      },
    ],
  },
];
