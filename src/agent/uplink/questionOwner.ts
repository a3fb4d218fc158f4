import { createHash } from 'node:crypto';

import type { SignedInAccount } from '../../data/account/signedInAccount.ts';
import type { UserId } from '../../shared/ids.ts';
import type { Spool } from './spool.ts';

/**
 * Whose questions are in the source files and the spool, and since when. The records themselves don't
 * say, and somebody else may have been signed in when they were asked.
 */
interface QuestionOwner {
  /** Returns whether the current user has asked all questions since then. */
  hasAsked(atMs: number): boolean;
  /**
   * Questions from before a "no" are never sent, and neither are those between it and the next "yes":
   * consent applies only to what follows.
   */
  consentAnswered(optedIn: boolean): void;
}

export function createQuestionOwner(options: {
  readonly spool: Pick<Spool, 'getMeta' | 'setMeta'>;
  readonly account: Pick<SignedInAccount, 'getToken' | 'onToken' | 'current' | 'onCurrent'>;
  readonly now?: (() => number) | undefined;
}): QuestionOwner {
  const { spool, account, now = Date.now } = options;
  /**
   * How many tokens there have been since the owner was last known, across restarts. All but the newest
   * may belong to somebody else.
   */
  const unsettled = () => Number(spool.getMeta('unsettledTokens') ?? 0);
  let token: string | undefined;

  const trackToken = (): void => {
    const current = account.getToken();
    if (!current || current === token) return;
    token = current;
    spool.setMeta('unsettledTokens', String(unsettled() + 1));
  };
  trackToken();
  account.onToken(trackToken);
  account.onCurrent(({ userId }) => {
    const owner = hashOf(userId);
    const isOther = owner !== spool.getMeta('owner');
    if (isOther) {
      spool.setMeta('owner', owner);
      spool.setMeta('isRefused', '0');
    }
    if (isOther || unsettled() > 1) spool.setMeta('ownerSince', String(now()));
    spool.setMeta('unsettledTokens', '0');
  });

  return {
    hasAsked(atMs) {
      const userId = account.current()?.userId;
      return (
        userId !== undefined &&
        hashOf(userId) === spool.getMeta('owner') &&
        atMs >= Number(spool.getMeta('ownerSince') ?? Infinity)
      );
    },
    consentAnswered(optedIn) {
      const wasRefused = spool.getMeta('isRefused') === '1';
      if (!optedIn || wasRefused) spool.setMeta('ownerSince', String(now()));
      if (optedIn === wasRefused) spool.setMeta('isRefused', optedIn ? '0' : '1');
    },
  };
}

function hashOf(userId: UserId): string {
  return createHash('sha256').update(userId).digest('hex');
}
