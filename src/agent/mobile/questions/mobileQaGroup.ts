import type { StoredCard } from '../../../data/memory/cardStore.ts';

/** What was asked on the phone against the bundle of one day. */
export interface MobileQaGroup {
  readonly briefDate: string;
  readonly meetingId: string;
  /** In the order in which they were first saved. */
  readonly cards: StoredCard[];
}
