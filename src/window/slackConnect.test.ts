import { expect, test, vi } from 'vitest';

import { startScriptedServer } from '../../standins/models/scriptedServer.ts';
import { fetchFrom } from '../../standins/services/sampleConnectors.ts';
import { createTestRouter } from '../bridge/testRouter.ts';
import { slackAuthTest } from '../core/connectors/clients/slackAuthTest.ts';
import {
  connectSlackLocally,
  registerSlackConnectIpc,
  type SlackConnectDeps,
} from './slackConnect.ts';

const NEVER = new AbortController().signal;
const SESSION = { xoxc: 'the-token', xoxd: 'the-cookie', teamId: 'T0', teamUrl: null };

function setUp(changes: Partial<SlackConnectDeps> = {}) {
  const set = vi.fn(async (_service: string, _value: string) => undefined);
  const clearCaptureSession = vi.fn(async () => undefined);
  const deps: SlackConnectDeps = {
    getKeyStore: () => ({ set }),
    capture: async () => SESSION,
    validate: async () => ({ ok: true, teamId: null, teamName: 'Kelvo' }),
    clearCaptureSession,
    ...changes,
  };
  return { deps, set, clearCaptureSession };
}

test('the session is stored, and the page learns only the workspace', async () => {
  const { deps, set, clearCaptureSession } = setUp();
  const router = createTestRouter();
  registerSlackConnectIpc(router, deps);
  const reply = { ok: true, teamId: 'T0', teamName: 'Kelvo', teamUrl: null };
  expect(await router.request('slack-connect')).toEqual(reply);
  expect(set.mock.calls).toEqual([['slack_session', '{"xoxc":"the-token","xoxd":"the-cookie"}']]);
  expect(clearCaptureSession).toHaveBeenCalledOnce();
});

test('whoever cancels or starts again gets a new sign-in, once the last one is wiped', async () => {
  const events: string[] = [];
  const { deps, set } = setUp({
    capture: (signal) => {
      events.push('open');
      return new Promise((_resolve, reject) => {
        signal.addEventListener('abort', () => reject(new Error('cancelled')));
      });
    },
    clearCaptureSession: async () => void events.push('wiped'),
  });
  const router = createTestRouter();
  registerSlackConnectIpc(router, deps);
  const attempts = [router.request('slack-connect')];
  await vi.waitFor(() => expect(events).toHaveLength(1));
  attempts.push(router.request('slack-connect'));
  await vi.waitFor(() => expect(events).toHaveLength(3));
  await router.request('slack-connect:cancel');
  const cancelled = { ok: false, error: 'cancelled' };
  expect(await Promise.all(attempts)).toEqual([cancelled, cancelled]);
  expect(events).toEqual(['open', 'wiped', 'open', 'wiped']);
  expect(set).not.toHaveBeenCalled();
});

test('a sign-in that is cancelled while the service checks it isn’t stored', async () => {
  const attempt = new AbortController();
  const { deps, set } = setUp({
    validate: async () => {
      attempt.abort();
      return { ok: true, teamId: null, teamName: 'Kelvo' };
    },
  });
  expect(await connectSlackLocally(deps, attempt.signal)).toMatchObject({ ok: false });
  expect(set).not.toHaveBeenCalled();
});

test.each<[Partial<SlackConnectDeps>, string]>([
  [{ getKeyStore: () => undefined }, 'The secure key store is unavailable on this Mac'],
  [{ capture: () => Promise.reject(new Error('cancelled')) }, 'cancelled'],
  [{ capture: () => Promise.reject('odd') }, 'Slack connection failed'],
  [{ validate: async () => ({ ok: false, error: 'refused' }) }, 'refused'],
])('a failed attempt stores nothing, and its session is wiped: %#', async (changes, error) => {
  const { deps, set, clearCaptureSession } = setUp(changes);
  expect(await connectSlackLocally(deps, NEVER)).toEqual({ ok: false, error });
  expect(set).not.toHaveBeenCalled();
  expect(clearCaptureSession).toHaveBeenCalledOnce();
});

test('if the key store can’t be written, the request fails, but only after the wipe', async () => {
  const keyStore = { set: () => Promise.reject(new Error('disk full')) };
  const { deps, clearCaptureSession } = setUp({ getKeyStore: () => keyStore });
  await expect(connectSlackLocally(deps, NEVER)).rejects.toThrow('disk full');
  expect(clearCaptureSession).toHaveBeenCalledOnce();
});

test('the service is asked whether it accepts the session', async () => {
  const server = await startScriptedServer();
  const check = () => slackAuthTest('the-token', 'the-cookie', fetchFrom(server.url));
  server.script(
    { status: 200, body: { ok: true, team_id: 'T0', team: 'Kelvo' } },
    { status: 500, body: { ok: false, error: 'invalid_auth' } },
    { status: 200, body: {} },
    { status: 200, body: '<html>' },
  );
  expect([await check(), await check(), await check(), await check()]).toEqual([
    { ok: true, teamId: 'T0', teamName: 'Kelvo' },
    { ok: false, error: 'Slack rejected the session token: invalid_auth' },
    { ok: false, error: 'Slack rejected the session token: auth.test ok=false' },
    { ok: false, error: 'Could not reach Slack to validate the session token' },
  ]);
  expect(server.requests[0]).toMatchObject({
    method: 'POST',
    path: '/api/auth.test',
    headers: { authorization: 'Bearer the-token', cookie: 'd=the-cookie' },
  });
  await server.close();
});
