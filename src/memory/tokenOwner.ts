/** Whose the back end's token is: it doesn't say so itself. */
export interface TokenOwner {
  /** The page named this user: the token may serve only this one from now on. */
  userNamed(userId: string): void;
  /** The token when it is this user's, else none. */
  tokenFor(userId: string): string | undefined;
}

/**
 * The back end files what it receives under the token's own user, and answers with that user's data.
 * So a token is taken to belong to the first user who is named while it is held. One who had a token
 * before waits to be named again under a new one: it may be the next account's.
 */
export function createTokenOwner(getToken: () => string | undefined): TokenOwner {
  let namedUser: string | undefined;
  let owned: { readonly token: string; readonly userId: string } | undefined;
  return {
    userNamed(userId) {
      namedUser = userId;
      const token = getToken();
      if (token && token !== owned?.token) owned = { token, userId };
    },
    tokenFor(userId) {
      const token = getToken();
      if (!token || userId !== namedUser) return undefined;
      // The page may name a user first and hand over the token later.
      if (token !== owned?.token && userId !== owned?.userId) owned = { token, userId };
      return token === owned?.token && userId === owned.userId ? token : undefined;
    },
  };
}
