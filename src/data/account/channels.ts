import type { MessageRouter } from '../../bridge/router.ts';
import { userIdOf } from '../../shared/input.ts';
import type { SignedInAccount } from './signedInAccount.ts';
import { isPossibleUserId } from './userId.ts';

/** Receives the back end's token from the page. No channel returns it. */
export function registerAuthTokenChannel(
  router: MessageRouter,
  account: Pick<SignedInAccount, 'setToken'>,
): void {
  router.handle('set-auth-token', (_event, value) => {
    const token = typeof value === 'string' ? value : '';
    console.log('Auth token set (length:', token.length, ')');
    account.setToken(token);
    return true;
  });
}

/**
 * Wraps the router so that the account learns for whom the page works. Each request that names a user
 * reports it on arrival, so that a late answer changes nothing.
 */
export function trackNamedUsers(
  router: MessageRouter,
  account: Pick<SignedInAccount, 'userNamed'>,
): MessageRouter {
  return {
    handle: (channel, handler) =>
      router.handle(channel, (event, ...args) => {
        const userId = userIdOf(args[0]);
        if (userId && isPossibleUserId(userId)) account.userNamed(userId);
        return handler(event, ...args);
      }),
    on: (channel, listener) => router.on(channel, listener),
  };
}
