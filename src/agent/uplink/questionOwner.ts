import { createHash } from 'node:crypto';

import type { SignedInAccount } from '../../data/account/signedInAccount.ts';
import type { UserId } from '../../shared/ids.ts';
import type { Spool } from './spool.ts';

/**
 * Whose questions the sources and the spool hold, and since when. Their records don't say, and
 * somebody else may have been signed in when they were asked.
 */
export interface QuestionOwner {
  /** Whether whoever is signed in now asked all questions from then on. */
  hasAsked(atMs: number): boolean;
  /**
   * Questions until a no never leave, nor those from there to the next yes: whoever agrees to be read
   * from now on agreed to nothing before.
   */
  consentAnswered(optedIn: boolean): void;
}

export function createQuestionOwner(options: {
  readonly spool: Pick<Spool, 'getMeta' | 'setMeta'>;
  readonly account: Pick<SignedInAccount, 'getToken' | 'onToken' | 'current' | 'onCurrent'>;
  readonly now?: (() => number) | undefined;
}): QuestionOwner {
  const { spool, account, now = Date.now } = options;
  /** Tokens since the owner was last known, over restarts: any but the newest may be another's. */
  const unsettled = () => Number(spool.getMeta('unsettledTokens') ?? 0);
  let token: string | undefined;

  const noticeToken = (): void => {
    const current = account.getToken();
    if (!current || current === token) return;
    token = current;
    spool.setMeta('unsettledTokens', String(unsettled() + 1));
  };
  noticeToken();
  account.onToken(noticeToken);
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
