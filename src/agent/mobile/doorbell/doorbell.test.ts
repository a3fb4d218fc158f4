/*
 * Drives the doorbell through its whole life with a fake relay, a fake connector and a fake clock.
 * Each call to the connector adds an entry to `sessions`, through which a test opens, refuses,
 * rings or loses that connection and sees whether it was closed. The relay's reply comes from
 * `grant` and the signed-in user from `user`, so changing either affects later attempts. Time
 * moves only when a test advances it, which makes retry and renewal delays exact to the
 * millisecond.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import type { UserId } from '../../../shared/ids.ts';
import type { TelemetryEvent } from '../../../shared/telemetry.ts';
import type { RelayReply } from '../relay/relayClient.ts';
import { createRtdbDoorbell, type Doorbell } from './doorbell.ts';
import type { RtdbAccess } from './rtdbConnector.ts';

/** The sessions that were opened, oldest first, as a test controls them. */
let sessions: {
  access: RtdbAccess;
  /** Ends the connector's waiting. */
  open: () => void;
  fail: () => void;
  ring: () => void;
  lose: () => void;
  isClosed: boolean;
}[];
/**
 * If false, a connection stays pending until the test calls `open` or `fail` on it, which lets
 * attempts overlap.
 */
let opensAtOnce: boolean;
let user: { userId: UserId } | undefined;
let grant: RelayReply;
let events: TelemetryEvent[];
let doorbell: Doorbell;
const onDoorbell = vi.fn();
const mint = vi.fn();

const GRANT = { customToken: 'c', uid: 'mira', databaseUrl: 'https://db.example' };
const granted = (more: object = {}): RelayReply => ({ ok: true, json: { ...GRANT, ...more } });

beforeEach(() => {
  vi.useFakeTimers();
  [sessions, events] = [[], []];
  opensAtOnce = true;
  user = { userId: 'mira' };
  grant = granted();
  onDoorbell.mockReset();
  mint.mockReset();
  doorbell = createRtdbDoorbell({
    account: { current: () => user && { ...user, token: 't', name: undefined } },
    relay: {
      get: () => Promise.reject(new Error('not asked for')),
      async post(...request) {
        mint(...request);
        return grant;
      },
    },
    apiKey: 'web-key',
    connector: {
      connect: (access) =>
        new Promise((resolve, reject) => {
          const heard = { ring: [], lose: [] } as Record<'ring' | 'lose', (() => void)[]>;
          const session: (typeof sessions)[0] = {
            access,
            isClosed: false,
            fail: () => reject(new Error('refused')),
            ring: () => heard.ring.forEach((listener) => listener()),
            lose: () => heard.lose.forEach((listener) => listener()),
            open: () =>
              resolve({
                onDoorbell: (listener) => void heard.ring.push(listener),
                onConnectionLost: (listener) => void heard.lose.push(listener),
                close: async () => void (session.isClosed = true),
              }),
          };
          sessions.push(session);
          if (opensAtOnce) session.open();
        }),
    },
    onDoorbell,
    telemetry: { emit: async (event) => void events.push(event) },
    // Fixes the jitter at 500 ms, so the first retry comes after 1000 + 500 = 1500 ms.
    random: () => 0.5,
  });
});
afterEach(() => {
  // The doorbell's timers belong to the fake clock, so they are cleared before the real one
  // returns.
  doorbell.stop();
  vi.useRealTimers();
});

const closed = () => sessions.map(({ isClosed }) => isClosed);
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test('no traffic while nobody is signed in; each sign-in opens one session and asks for waiting questions', async () => {
  user = undefined;
  expect(await doorbell.connectNow()).toEqual({ ok: false, errorCode: 'NO_TOKEN' });
  await pass(600_000);
  expect(mint).not.toHaveBeenCalled();
  // A missing sign-in isn't reported as a failure and schedules no retry.
  expect(events).toEqual([]);

  user = { userId: 'mira' };
  // A listener that throws must not turn a successful connection into a failed one.
  onDoorbell.mockImplementation(() => {
    throw new Error('down');
  });
  expect(await doorbell.connectNow()).toEqual({ ok: true });
  expect(mint.mock.calls).toEqual([['mira', '/api/mobile/rtdb/token']]);
  expect(sessions[0]?.access).toMatchObject({ ...GRANT, apiKey: 'web-key' });
  sessions[0]?.ring();
  sessions[0]?.ring();
  // One call comes from connecting itself, for anything sent while nobody was listening, and two
  // from the rings.
  expect(onDoorbell).toHaveBeenCalledTimes(3);
  expect(await doorbell.connectNow()).toEqual({ ok: true });
  // The old session is closed once its replacement has opened.
  expect(closed()).toEqual([true, false]);
  expect(onDoorbell).toHaveBeenCalledTimes(4);
});

test.each([
  [{ ok: false, status: 503, errorCode: 'HTTP_503' } as const, 'HTTP_503'],
  [{ ok: true, json: undefined } as const, 'BAD_TOKEN_BODY'],
  [granted({ customToken: '' }), 'BAD_TOKEN_BODY'],
  [granted({ uid: 'mira/../tomas' }), 'BAD_TOKEN_BODY'],
  [granted({ databaseUrl: undefined }), 'NO_DATABASE_URL'],
])('rejects %j as a grant from the relay', async (reply, errorCode) => {
  grant = reply;
  expect(await doorbell.connectNow()).toEqual({ ok: false, errorCode });
  expect(events).toEqual([{ kind: 'mobile_rtdb_connect', ok: false, errorCode }]);
  // The grant is checked before the connector is asked, so a bad one opens no session. It still
  // counts as a failure, and the retry after 1500 ms succeeds with a good grant.
  expect(sessions).toEqual([]);
  grant = granted();
  await pass(1500);
  expect(closed()).toEqual([false]);
});

test('it retries more and more slowly, up to every five minutes, and immediately after sleep', async () => {
  opensAtOnce = false;
  void doorbell.connectNow();
  // Advancing by nothing lets pending promises settle without reaching a retry timer.
  await pass(0);
  // The delay doubles with each failure: the ninth gives 1 s × 2^8 = 256 s, and the tenth would
  // give 512 s but is held at 300 s.
  for (const seconds of [1, 2, 4, 8, 16, 32, 64, 128, 256, 300, 300]) {
    const before = sessions.length;
    sessions.at(-1)?.fail();
    // With the jitter of 500 ms, the retry is due one millisecond after this point.
    await pass(seconds * 1000 + 499);
    expect(sessions).toHaveLength(before);
    await pass(1);
    expect(sessions).toHaveLength(before + 1);
  }
  sessions.at(-1)?.fail();
  await pass(0);
  // This cancels the waiting retry and resets the count of failures, so the next attempt starts
  // without a delay.
  void doorbell.forceReconnect();
  await pass(0);
  sessions.at(-1)?.open();
  await pass(0);
  expect(events.at(-1)).toMatchObject({ ok: true });
  const held = sessions.length;
  sessions.at(-1)?.lose();
  expect(sessions.at(-1)?.isClosed).toBe(true);
  // Opening had reset the count of failures, so a lost connection is retried after the shortest
  // delay again.
  await pass(1500);
  expect(sessions).toHaveLength(held + 1);
});

test('of several overlapping attempts, only the newest holds a session', async () => {
  opensAtOnce = false;
  void doorbell.connectNow();
  await pass(0);
  void doorbell.forceReconnect();
  await pass(0);
  expect(sessions).toHaveLength(2);
  sessions[1]?.open();
  await pass(0);
  // The first attempt opens last, but a newer one has begun since, so its session is closed on
  // arrival and the held one stays.
  sessions[0]?.open();
  await pass(0);
  expect(closed()).toEqual([true, false]);

  void doorbell.connectNow();
  await pass(0);
  doorbell.stop();
  // Stopping closes the held session, and the one still being opened is closed when it arrives.
  // The hour that follows shows that no retry or renewal is left running.
  sessions[2]?.open();
  await pass(3_600_000);
  expect(closed()).toEqual([true, true, true]);
  // Attempts that were overtaken or stopped report nothing and don't ring.
  expect(events).toEqual([{ kind: 'mobile_rtdb_connect', ok: true }]);
  expect(onDoorbell).toHaveBeenCalledTimes(1);
});

test('a grant that arrives after the next account has signed in opens nothing', async () => {
  let answerMira = () => {};
  mint.mockReturnValueOnce(new Promise<void>((resolve) => (answerMira = resolve)));
  const late = doorbell.connectNow();
  user = { userId: 'tomas' };
  grant = granted({ uid: 'tomas' });
  await doorbell.connectNow();
  grant = granted();
  answerMira();
  // The account is compared again after the relay's reply. By then tomas is signed in, so the
  // attempt for mira ends before the connector is asked.
  expect(await late).toEqual({ ok: false, errorCode: 'NO_TOKEN' });
  expect(sessions.map(({ access, isClosed }) => [access.uid, isClosed])).toEqual([
    ['tomas', false],
  ]);
});

// Only a number above zero is accepted. Zero, a string of digits or a missing value falls back to
// 1800 seconds.
test.each([
  [600, 600],
  [0, 1800],
  ['600', 1800],
  [undefined, 1800],
])(
  'if the relay asks for a renewal after %j seconds, renews after %i',
  async (requested, seconds) => {
    grant = granted({ refreshAfterSeconds: requested });
    await doorbell.connectNow();
    await pass(seconds * 1000 - 1);
    expect(closed()).toEqual([false]);
    await pass(1);
    // A renewal ends the held session first and then connects again with a new grant.
    expect(closed()).toEqual([true, false]);
  },
);
