import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import { localDay, localMidnight } from '../../../shared/localTime.ts';
import { briefingDayOffset } from '../../briefing/referenceDay.ts';
import { phoneUser } from '../phoneUser.ts';
import type { PublishStateStore } from '../publishState.ts';
import type { MobileBundlePublisher } from './publisher.ts';

type TickOutcome =
  | 'in-flight'
  | 'before-window'
  | 'no-user'
  | 'already-published'
  | 'publish-failed'
  | 'published';

const PUBLISH_HOUR = 21;

/** Returns the local day that a bundle is for if it is published now. */
export function computeBriefDate(now: Date): string {
  return localDay(localMidnight(now, briefingDayOffset(now.getHours(), now.getDay())));
}

/**
 * Publishes each upcoming working day once, between nine in the evening and midnight. Call `tick`
 * regularly. Friday's bundle is for Monday, so it also covers the weekend. Never rejects.
 */
export function createEveningPublishScheduler({
  account,
  state,
  publisher,
  now = () => new Date(),
}: {
  readonly account: Pick<SignedInAccount, 'current' | 'getToken'>;
  readonly state: Pick<PublishStateStore, 'getLastPublishedBriefDate' | 'markPublished'>;
  readonly publisher: Pick<MobileBundlePublisher, 'publishEvening'>;
  readonly now?: (() => Date) | undefined;
}): { tick(): Promise<TickOutcome> } {
  let isPublishing = false;
  return {
    async tick() {
      if (isPublishing) return 'in-flight';
      const time = now();
      if (time.getHours() < PUBLISH_HOUR) return 'before-window';
      const { userId } = phoneUser(account);
      if (!userId) return 'no-user';
      const briefDate = computeBriefDate(time);
      if (state.getLastPublishedBriefDate(userId) === briefDate) return 'already-published';
      isPublishing = true;
      try {
        const { isDone } = await publisher.publishEvening(userId, briefDate);
        if (!isDone) return 'publish-failed';
        await state.markPublished(userId, briefDate);
        return 'published';
      } finally {
        isPublishing = false;
      }
    },
  };
}
