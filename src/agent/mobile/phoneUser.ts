import { MOBILE_QA_PREFIX } from '../../core/meetings/mobileQa.ts';
import type { SignedInAccount } from '../../data/account/signedInAccount.ts';
import { listMeetingIdsByPrefix } from '../../data/memory/cardStore.ts';
import type { UserMemory } from '../../data/memory/memoryManager.ts';
import type { UserId } from '../../shared/ids.ts';
import type { PublishStateStore } from './publishState.ts';

/**
 * Returns whether this user seems to have a phone. Only the back end knows for certain. Here, the signs
 * are a pairing code that was shown, and questions that a phone has asked.
 */
export function hasPhone(
  state: Pick<PublishStateStore, 'hasPairedPhone'>,
  { userId, db }: Pick<UserMemory, 'userId' | 'db'>,
): boolean {
  return (
    state.hasPairedPhone(userId) || listMeetingIdsByPrefix(db, userId, MOBILE_QA_PREFIX).length > 0
  );
}

type PhoneUser =
  | { readonly userId: UserId }
  /** Nobody is served right now. */
  | { readonly userId?: never; readonly errorCode: 'NO_TOKEN' | 'NO_USER' };

/**
 * Returns the user whom the phone's background work serves now. The relay identifies users by the
 * token, but answers use the open memory. If these don't belong to the same person, nobody is served.
 */
export function phoneUser(account: Pick<SignedInAccount, 'current' | 'getToken'>): PhoneUser {
  const now = account.current();
  if (now) return { userId: now.userId };
  if (!account.getToken()) return { errorCode: 'NO_TOKEN' };
  console.log('[KELVO Desktop] Phone questions are on hold until it is clear who is signed in.');
  return { errorCode: 'NO_USER' };
}
