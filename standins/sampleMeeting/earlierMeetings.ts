/*
 * Holds the spoken lines of two meetings that lead up to the sample one, as plain data. The first
 * leaves the retries at thirty seconds and five attempts, with a key and a longer delay still to
 * be compared. The second puts off that choice until the duplicates are counted, but does settle
 * who may pause the worker. Whoever edits one should read both, because the second refers to the
 * page and the key from the first.
 */
import type { MeetingId } from '../../src/shared/ids.ts';
import { daysAgo, MIRA } from '../services/people.ts';

/** An earlier meeting in the series of the sample meeting. */
export interface EarlierMeeting {
  /**
   * Written out instead of generated, so a meeting keeps its id from one run to the next.
   */
  readonly id: MeetingId;
  /**
   * Computed when the module loads, with 12 for the first meeting and 6 for the second. The first
   * number must stay the larger one to keep the order of the list.
   */
  readonly startedAt: Date;
  /** Who said it, and what. */
  readonly lines: readonly (readonly [speaker: string, text: string])[];
}

const HENRIK = 'Henrik Dahl';
const CALLUM = 'Callum Reid';

/** Oldest first. */
export const EARLIER_MEETINGS: readonly [EarlierMeeting, EarlierMeeting] = [
  {
    id: 'sample-order-service-1',
    startedAt: daysAgo(12, 10),
    lines: [
      [HENRIK, 'First the retries. Callum, what did you see in the spring?'],
      [
        CALLUM,
        'The worker sends an order again after thirty seconds, five times at most. The warehouse can’t tell a second attempt from a new order.',
      ],
      [HENRIK, 'Could it?'],
      [
        MIRA.name,
        'With a key that stays the same over all attempts. The worker’s new table notes the request of each one already.',
      ],
      [CALLUM, 'Or we wait longer between the attempts. That would be a change of one number.'],
      [
        HENRIK,
        'Mira, please put both ways side by side on a page. Callum, write a ticket for the key.',
      ],
      [MIRA.name, 'You have the page tomorrow.'],
      [HENRIK, 'Until then the retries stay as they are: thirty seconds, five attempts.'],
    ],
  },
  {
    id: 'sample-order-service-2',
    startedAt: daysAgo(6, 10, 30),
    lines: [
      [HENRIK, 'I’ve read Mira’s page about the retries. What speaks against the longer delay?'],
      [CALLUM, 'With sixty seconds, each real outage lasts a minute longer for the shops.'],
      [
        MIRA.name,
        'And the key needs a unique column. I can’t add it while duplicates are in the table, and nobody knows how many there are.',
      ],
      [HENRIK, 'Then we don’t choose before they are counted. Who does that?'],
      [MIRA.name, 'I do. I’ll write a ticket for it today.'],
      [
        CALLUM,
        'One more thing: when the worker runs wild at night, who may pause it? Last time I waited an hour for an answer.',
      ],
      [
        HENRIK,
        'Whoever is on call pauses it and says so in the incidents channel. Nobody has to ask first.',
      ],
    ],
  },
];
