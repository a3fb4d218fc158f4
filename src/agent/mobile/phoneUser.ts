import type { SignedInAccount } from '../../data/account/signedInAccount.ts';
import type { UserId } from '../../shared/ids.ts';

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
