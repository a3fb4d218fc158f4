import type { StoredCard } from '../../../data/memory/cardStore.ts';
import type { MeetingId } from '../../../shared/ids.ts';

/** What was asked on the phone about the bundle of one day. */
export interface MobileQaGroup {
  readonly briefDate: string;
  readonly meetingId: MeetingId;
  /** In the order in which they were first saved. */
  readonly cards: StoredCard[];
}
