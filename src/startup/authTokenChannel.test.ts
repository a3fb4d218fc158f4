import { expect, test, vi } from 'vitest';

import { createTestRouter } from '../bridge/testRouter.ts';
import { registerAuthTokenChannel } from './authTokenChannel.ts';

test('the token goes to its holder and never into the log', async () => {
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const router = createTestRouter();
  const tokens: unknown[] = [];
  registerAuthTokenChannel(router, { setToken: (token) => void tokens.push(token) });
  expect(await router.request('set-auth-token', 'secret')).toBe(true);
  expect(await router.request('set-auth-token', { not: 'a token' })).toBe(true);
  expect(tokens).toEqual(['secret', '']);
  expect(log.mock.calls.map((call) => call.join(' '))).toEqual([
    'Auth token set (length: 6 )',
    'Auth token set (length: 0 )',
  ]);
  log.mockRestore();
});
