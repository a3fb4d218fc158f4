/*
 * Tests the relay against a made-up account and a fetch function that records requests and never
 * uses the network. The relay is created once, but its account and fetch read `signedIn` and
 * `answer` at each call, so a test can change them between calls. Everything except `answer` is
 * reset before each test, so a test has to set that before its first request.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import type { Account } from '../../../data/account/signedInAccount.ts';
import { createCodingRelay } from './relay.ts';

const ase: Account = { userId: 'aase', name: 'Åse Berg', token: 'token-of-aase' };
let signedIn: Account | undefined;
let answer: () => Response;
let requests: { line: string; token: string | null; body: unknown }[];
let warnings: unknown[][];
beforeEach(() => {
  signedIn = ase;
  requests = [];
  warnings = [];
  vi.spyOn(console, 'warn').mockImplementation((...words) => void warnings.push(words));
});
afterEach(() => vi.restoreAllMocks());

const relay = createCodingRelay({
  relayUrl: 'https://kelvo.example/',
  account: {
    current: () => signedIn,
    // Gives a token only for the account that is signed in now, so a session of another account
    // gets undefined.
    tokenFor: (userId) => Promise.resolve(signedIn?.userId === userId ? signedIn.token : undefined),
  },
  async fetchFn(...call) {
    const request = new Request(...call);
    const { method, url, headers } = request;
    const body: unknown = method === 'POST' ? await request.json() : undefined;
    requests.push({ line: `${method} ${url}`, token: headers.get('authorization'), body });
    return answer();
  },
});
const hello = {
  clientId: 'row',
  sessionRef: 's1',
  type: 'question',
  data: { text: 'Which one?' },
} as const;

test('a session’s rows go to the phone of the account that started it, and to no other', async () => {
  answer = () => Response.json({ event: { id: 'row-1' } });
  expect(await relay.post('aase', hello)).toBe('row-1');
  // The base URL ends with a slash and the route begins with one, yet the address must contain
  // just one between them.
  expect(requests[0]).toEqual({
    line: 'POST https://kelvo.example/api/desktop/coding-agent/events',
    token: 'Bearer token-of-aase',
    body: hello,
  });

  // With another account signed in, both calls must give up before they send anything. That is why
  // the count below stays at one request.
  signedIn = { ...ase, userId: 'tomas' };
  expect(await relay.post('aase', hello)).toBeNull();
  expect(await relay.consume('aase', ['row-1'])).toBe(false);
  signedIn = undefined;
  expect(await relay.pending()).toBeUndefined();
  expect(requests).toHaveLength(1);
  expect(warnings).toEqual([]);
});

test('rows are complete, whatever their sender left out', async () => {
  const row = { from: 'phone', sessionRef: 's1', type: 'reply', data: { text: 'Blåbær' } };
  // The first row loses its null response. The second has no id, so it couldn't be consumed and is
  // left out. The third keeps its id and gets empty values for the rest.
  answer = () =>
    Response.json({ events: [{ id: '1', ...row, response: null }, row, { id: '2', data: 'x' }] });
  expect(await relay.pending()).toEqual({
    userId: 'aase',
    events: [
      { id: '1', ...row },
      { id: '2', from: '', sessionRef: '', type: '', data: {} },
    ],
  });
  // The relay did answer, so the result is an empty list and not undefined.
  answer = () => Response.json({ events: 'none' });
  expect(await relay.pending()).toEqual({ userId: 'aase', events: [] });
});

test('a relay that refuses or can’t be reached costs one warning and nothing more', async () => {
  answer = () => new Response('', { status: 500 });
  expect(await relay.post('aase', hello)).toBeNull();
  expect(await relay.pending()).toBeUndefined();
  answer = () => {
    throw new Error('connect ECONNREFUSED');
  };
  expect(await relay.consume('aase', ['1'])).toBe(false);
  // A page like this arrives with status 200. If the status alone counted, `consume` would report
  // success although the relay never saw the request.
  answer = () => new Response('<title>Sign in to the guest network</title>', { status: 200 });
  expect(await relay.consume('aase', ['1'])).toBe(false);
  const start = '[coding-agent] relay';
  // Four failed calls give four warnings: with the status if the relay refused, otherwise with the
  // error's text.
  expect(warnings).toEqual([
    [`${start} POST /api/desktop/coding-agent/events → 500`],
    [`${start} GET /api/desktop/coding-agent/pending → 500`],
    [`${start} POST /api/desktop/coding-agent/consume failed:`, 'connect ECONNREFUSED'],
    [`${start} POST /api/desktop/coding-agent/consume failed:`, 'the reply is not JSON'],
  ]);
});
