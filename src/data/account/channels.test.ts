/*
 * Sends requests through a test router to check two parts of sign-in: the token channel hands the
 * token to the account but logs only its length, and the wrapped router reports a request's user
 * before the handler has finished.
 */
import { expect, test, vi } from 'vitest';

import { createTestRouter } from '../../bridge/testRouter.ts';
import { trackNamedUsers, registerAuthTokenChannel } from './channels.ts';

test('the token is passed to the account, and never to the log', async () => {
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const router = createTestRouter();
  const tokens: unknown[] = [];
  registerAuthTokenChannel(router, { setToken: (token) => void tokens.push(token) });
  expect(await router.request('set-auth-token', 'secret')).toBe(true);
  // A value that isn't a string reaches the account as the empty string, and the page still gets
  // `true`.
  expect(await router.request('set-auth-token', { not: 'a token' })).toBe(true);
  expect(tokens).toEqual(['secret', '']);
  expect(log.mock.calls.map((call) => call.join(' '))).toEqual([
    'Auth token set (length: 6 )',
    'Auth token set (length: 0 )',
  ]);
  log.mockRestore();
});

test('a request names its user when it arrives, however late it is answered', async () => {
  const router = createTestRouter();
  const named: string[] = [];
  const watched = trackNamedUsers(router, { userNamed: (userId) => void named.push(userId) });
  let answer = () => {};
  const slow = new Promise<void>((resolve) => (answer = resolve));
  watched.handle('meetings:list', async () => {
    await slow;
    return { ok: true, meetings: [] };
  });
  // Both users are named while the handler still waits for `answer`. The inputs below contain no
  // usable user id, so they add nothing, and neither does the late reply.
  const reply = router.request('meetings:list', { userId: 'a' });
  void router.request('meetings:list', { userId: 'b' });
  for (const input of [undefined, 'text', {}, { userId: '<userId>' }, { userId: 7 }]) {
    void router.request('meetings:list', input);
  }
  answer();
  expect(await reply).toEqual({ ok: true, meetings: [] });
  expect(named).toEqual(['a', 'b']);
});
