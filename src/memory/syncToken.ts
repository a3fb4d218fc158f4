export interface SyncToken {
  /** The page named this user: only that user's records may be sent from now on. */
  userNamed(userId: string): void;
  /** The token with which this user's records may be sent now, or none. */
  tokenFor(userId: string): string | undefined;
}

/**
 * The back end files what it receives under the token's own user, and the token doesn't say whose it
 * is. So it serves only the user who was named last, and only if that was while it was held: after a
 * sign-in, the earlier user's records wait from the moment when the new token arrives.
 */
export function createSyncToken(getToken: () => string | undefined): SyncToken {
  let namedUser: string | undefined;
  let tokenWhenNamed: string | undefined;
  return {
    userNamed(userId) {
      namedUser = userId;
      // Without a token the last one stays: the next to arrive may be another account's.
      tokenWhenNamed = getToken() || tokenWhenNamed;
    },
    tokenFor(userId) {
      const token = getToken();
      if (!token || userId !== namedUser) return undefined;
      // At launch the page may name its user before it hands over the first token.
      tokenWhenNamed ??= token;
      return token === tokenWhenNamed ? token : undefined;
    },
  };
}
