import type { MessageRouter } from '../../bridge/router.ts';
import { userIdOf } from '../../shared/input.ts';
import type { SignedInAccount } from './signedInAccount.ts';
import { isPossibleUserId } from './userId.ts';

/** Takes the back end's token from the page. No channel gives it back. */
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
 * The router through which the account learns whom the page works for: each request that names a user
 * tells it as it arrives, so that an answer which comes late changes nothing.
 */
export function noticeNamedUsers(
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
