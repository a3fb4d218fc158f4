import type { MessageRouter } from '../bridge/router.ts';
import type { TokenHolder } from './tokenHolder.ts';

/** Takes the back end's token from the page. No channel gives it back. */
export function registerAuthTokenChannel(
  router: MessageRouter,
  tokenHolder: Pick<TokenHolder, 'setToken'>,
): void {
  router.handle('set-auth-token', (_event, value) => {
    const token = typeof value === 'string' ? value : '';
    console.log('Auth token set (length:', token.length, ')');
    tokenHolder.setToken(token);
    return true;
  });
}
