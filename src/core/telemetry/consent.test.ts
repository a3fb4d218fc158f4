/*
 * Tests how consent, the account's stamps and the launch heartbeat depend on the back end's
 * answers. The consent tests share a small harness, in which changing the state's clock, token or
 * next check plays the part of time, a new sign-in or the network. The heartbeat runs on fake
 * timers instead, with a queue of prepared refresh results.
 */
import { afterEach, expect, test, vi } from 'vitest';

import type { TokenCheck } from '../../data/account/validateToken.ts';
import type { UnknownRecord } from '../../shared/input.ts';
import {
  getTosStamp,
  getUserRoleStamp,
  setAcceptedTosVersion,
  setUserRole,
} from './accountStamps.ts';
import {
  CONSENT_MAX_AGE_MS,
  createAccountStamps,
  createStreamCConsentStore,
} from './consentStore.ts';
import { emitAppSessionOnceStamped, hasAnyProviderKey } from './launchHeartbeat.ts';

// The stamps are module state and would leak into the next test, as would the fake timers.
afterEach(() => {
  vi.useRealTimers();
  setAcceptedTosVersion(null);
  setUserRole(null);
});

const YES = {
  telemetryQuestionsOptIn: true,
  tosAcceptedVersion: '2026-07',
  userRole: 'pm',
} satisfies UnknownRecord;

function setUp() {
  // The closures below read this object at each call, so a test changes the situation by assigning
  // to it. At first the back end is unreachable.
  const state = { now: 0, token: 'a', check: { status: 'unreachable' } as TokenCheck };
  const consent = createStreamCConsentStore({
    account: { getToken: () => state.token, validate: async () => state.check },
    now: () => state.now,
  });
  const stamps = createAccountStamps(consent);
  return {
    state,
    consent,
    refresh: stamps.refresh,
    // The reply carries the current token, as the store ignores an answer that belongs to another
    // one.
    async answer(reply: UnknownRecord) {
      state.check = { status: 'ok', token: state.token, reply };
      return await stamps.refresh();
    },
    stamped: () => [getTosStamp(), getUserRoleStamp()],
  };
}

test('a "yes" is valid for six hours without confirmation, and a "no" applies immediately', async () => {
  const { state, consent, refresh, answer } = setUp();
  expect([await refresh(), consent.allowed()]).toEqual([false, false]);
  expect([await answer(YES), consent.allowed()]).toEqual([true, true]);
  // The clock went back an hour after the answer. The age is then negative, which is still within
  // the limit.
  state.now = -3_600_000;
  expect(consent.allowed()).toBe(true);
  // Neither silence nor an answer from an older back end renews or withdraws it.
  state.now = CONSENT_MAX_AGE_MS;
  // The last reply is "ok" but lacks the opt-in field, so the store discards it whole and keeps
  // the earlier answer.
  for (const check of [
    { status: 'unreachable' },
    { status: 'unauthorized' },
    { status: 'ok', token: 'a', reply: { userRole: 'em' } },
  ] satisfies TokenCheck[]) {
    state.check = check;
    expect([await refresh(), consent.allowed()]).toEqual([false, true]);
  }
  // The limit itself still counts: an age of 21,600,000 ms is allowed, and one more is not.
  state.now += 1;
  expect(consent.allowed()).toBe(false);
  await answer(YES);
  expect(consent.allowed()).toBe(true);
  await answer({ ...YES, telemetryQuestionsOptIn: false });
  expect(consent.allowed()).toBe(false);
});

test('one account’s consent says nothing about the next', async () => {
  const { state, consent, refresh, answer, stamped } = setUp();
  await answer(YES);
  expect(stamped()).toEqual(['2026-07', 'pm']);
  state.check = { status: 'unreachable' };
  await refresh();
  expect(stamped()).toEqual(['2026-07', 'pm']);

  // Only the token changes. The store compares it at each call, so consent is gone before any
  // refresh, while the stamps wait for one.
  state.token = 'b';
  expect(consent.allowed()).toBe(false);
  // The back end is still unreachable, so the refresh clears the old stamps without having new
  // ones.
  await refresh();
  expect(stamped()).toEqual(['unverified', 'unset']);
  await answer({ ...YES, tosAcceptedVersion: null, userRole: 'Head of Payments' });
  expect(stamped()).toEqual(['unverified', 'unset']);
});

test('the heartbeat is sent once, as soon as the account is known or its time is up', async () => {
  vi.useFakeTimers();
  const start = () => {
    const emit = vi.fn();
    const answers: boolean[] = [];
    let onToken = () => {};
    emitAppSessionOnceStamped({
      emit,
      // An empty queue means "not known yet", so the attempt made at the start doesn't send.
      refreshStamps: async () => answers.shift() ?? false,
      onTokenArrival: (listener) => (onToken = listener),
    });
    return { emit, answers, arrive: () => onToken() };
  };

  const known = start();
  await vi.advanceTimersByTimeAsync(5000);
  expect(known.emit).not.toHaveBeenCalled();
  // One result for each arrival below. The second must be used up too, because a later token
  // renews the stamps even though the heartbeat has been sent.
  known.answers.push(true, true);
  known.arrive();
  // Advancing by nothing lets the pending promises settle without bringing the time limit closer.
  await vi.advanceTimersByTimeAsync(0);
  expect(known.emit).toHaveBeenCalledTimes(1);
  known.arrive();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([known.emit.mock.calls.length, known.answers]).toEqual([1, []]);

  const unknown = start();
  // One millisecond short of the default limit of 20,000.
  await vi.advanceTimersByTimeAsync(19_999);
  expect(unknown.emit).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(unknown.emit).toHaveBeenCalledTimes(1);
});

test('one provider key is enough', () => {
  expect(hasAnyProviderKey(undefined)).toBe(false);
  expect(hasAnyProviderKey({ has: (slot) => slot === 'jira' })).toBe(false);
  expect(hasAnyProviderKey({ has: (slot) => slot === 'claude' })).toBe(true);
});
