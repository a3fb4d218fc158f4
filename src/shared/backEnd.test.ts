import { expect, onTestFinished, test, vi } from 'vitest';

import { SAMPLE_ACCOUNTS } from '../../standins/backEnd/accounts.ts';
import { startWebServer } from '../../web/server.ts';
import { createCodingRelay } from '../agent/codingAgent/sessions/relay.ts';
import { ACK_ROUTE } from '../agent/mobile/relay/protocol.ts';
import { createRelayClient } from '../agent/mobile/relay/relayClient.ts';
import { createUplinkTransport } from '../agent/uplink/transport.ts';
import { createSignedInAccount } from '../data/account/signedInAccount.ts';
import { httpBundleFetcher } from '../data/config/bundleFetcher.ts';
import { createFetchTransport } from '../data/memory/syncTransport.ts';
import { fetchAppPolicy } from '../updater/appPolicy.ts';
import { requestBackEnd } from './backEnd.ts';
import type { FetchFn } from './http.ts';

const [{ id: userId, token }] = SAMPLE_ACCOUNTS as [(typeof SAMPLE_ACCOUNTS)[0]];

test.each<[string, () => Response]>([
  ['its sign-in page', () => new Response('\n<!doctype html><title>Welcome</title>')],
  ['a redirect to it', () => Response.redirect('https://guests.example/', 302)],
  ['a demand to sign in', () => new Response('<h1>Sign in</h1>', { status: 511 })],
  ['nothing', () => new Response('')],
])(
  'while a guest network answers everything with %s, nothing counts as sent, and nobody as signed out',
  async (_, guestReply) => {
    vi.spyOn(console, 'warn').mockImplementation(() => undefined);
    onTestFinished(() => void vi.restoreAllMocks());
    const web = await startWebServer({ port: 0 });
    onTestFinished(web.close);
    let isGuest = true;
    const fetchFn: FetchFn = async (...call) => (isGuest ? guestReply() : await fetch(...call));
    const account = createSignedInAccount({ webAppUrl: web.url, initialToken: token, fetchFn });
    const known = { current: () => ({ token, userId, name: '' }), tokenFor: async () => token };
    const common = { webAppUrl: web.url, relayUrl: web.url, fetchFn, getToken: () => token };
    const phone = createRelayClient({ ...common, account: known });
    const coding = createCodingRelay({ ...common, account: known });
    const memory = createFetchTransport({ ...common, fetch: fetchFn, getToken: known.tokenFor });
    const bundles = httpBundleFetcher({ ...common, fetch: fetchFn, appVersion: '1.0.0' });
    const row = { clientId: 'c', sessionRef: 's', type: 'question', data: {} } as const;
    const isDone = (request: Promise<unknown>) => request.then(Boolean, () => false);
    const tryAll = async () => ({
      policy: await isDone(fetchAppPolicy(web.url, fetchFn)),
      config: await isDone(bundles('none')),
      memory: await isDone(memory.push([{ id: 'r' }] as never)),
      telemetry: await isDone(createUplinkTransport(common).post([{ eventId: 'e' }] as never)),
      phone: (await phone.post(userId, ACK_ROUTE, { ids: ['q'] })).ok,
      codingRow: await isDone(coding.post(userId, row)),
      codingPending: await isDone(coding.pending()),
      codingConsumed: await coding.consume(userId, ['x']),
    });
    const all = await tryAll();
    expect(Object.entries(all).filter(([, isTaken]) => isTaken)).toEqual([]);
    expect(await account.validate()).toEqual({ status: 'unreachable' });
    expect(account.getToken()).toBe(token);

    isGuest = false;
    expect(Object.entries(await tryAll()).filter(([, isTaken]) => !isTaken)).toEqual([]);
    expect(await account.tokenFor(userId)).toBe(token);
  },
);

test.each(['', 'OK'])('a back end may confirm with "%s" what needs no answer', async (body) => {
  const fetchFn: FetchFn = async (_url, init) =>
    init?.method === 'GET' ? Response.json([]) : new Response(body);
  const request = {
    baseUrl: 'https://kelvo.example//',
    route: '/api/done',
    method: 'POST',
  } as const;
  expect(await requestBackEnd(fetchFn, { ...request, provenBy: '/api/list' })).toEqual({
    ok: true,
  });
  expect(await requestBackEnd(fetchFn, request)).toMatchObject({ ok: false, status: 0 });
});
