/*
 * Drives a doorbell over the realtime database's client against local services and checks what it
 * reports. The first test follows one doorbell from connecting to stopping and counts the calls of
 * a single mock, so each expected number builds on the step before it. The second leaves the
 * doorbell out and calls the connector directly, to see how each failing attempt is rejected. Both
 * need the services started beforehand.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { STALL } from '../../../../standins/models/scriptedServer.ts';
import { SAMPLE_TOKENS, SERVICES_VARIABLE } from '../../../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../../../standins/services/serviceStandins.ts';
import { mira, openTestPhone } from '../testPhone.ts';
import { createRtdbDoorbell } from './doorbell.ts';
import { createFirebaseRtdbConnector } from './firebaseConnector.ts';

// The real client, with its sign-in redirected to the stand-in.

let services: Awaited<ReturnType<typeof startServiceStandins>>;
// The redirection is imported dynamically because a static import would be evaluated before the
// services have a URL to put in the variable.
beforeAll(async () => {
  services = await startServiceStandins();
  process.env[SERVICES_VARIABLE] = services.url;
  await import('../../../../standins/services/redirectSampleRequests.ts');
});
afterAll(() => services.close());

test('a ring is noticed immediately, also after a broken connection, and old values never count', async () => {
  const phone = await openTestPhone();
  const { database } = phone.web.backEnd.phone;
  await phone.signIn(mira);
  // This ring precedes the connection, so the database already holds a value when the listener is
  // attached. The connector skips that first value.
  database.ring(mira.id);
  const onDoorbell = vi.fn();
  const doorbell = createRtdbDoorbell({
    ...phone,
    apiKey: SAMPLE_TOKENS.database,
    connector: createFirebaseRtdbConnector(),
    onDoorbell,
    random: () => 0,
  });
  expect(await doorbell.connectNow()).toEqual({ ok: true });
  await vi.waitFor(() => expect(database.listeners(mira.id)).toBe(1));
  // Once for anything that was waiting, and not again for the existing value.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(onDoorbell).toHaveBeenCalledTimes(1);
  phone.ask(mira, 'first');
  await vi.waitFor(() => expect(onDoorbell).toHaveBeenCalledTimes(2));
  phone.ask(mira, 'second');
  await vi.waitFor(() => expect(onDoorbell).toHaveBeenCalledTimes(3));

  database.drop();
  // The fourth call comes from reconnecting, without a new ring: something may have been asked
  // while the connection was down.
  await vi.waitFor(() => expect(onDoorbell).toHaveBeenCalledTimes(4));
  await vi.waitFor(() => expect(database.listeners(mira.id)).toBe(1));
  phone.ask(mira, 'third');
  await vi.waitFor(() => expect(onDoorbell).toHaveBeenCalledTimes(5));

  doorbell.stop();
  await vi.waitFor(() => expect(database.listeners(mira.id)).toBe(0));
  phone.ask(mira, 'fourth');
  expect(onDoorbell).toHaveBeenCalledTimes(5);
  // One event belongs to the first connection and one to the connection after the drop.
  expect(phone.events).toEqual([
    { kind: 'mobile_rtdb_connect', ok: true },
    { kind: 'mobile_rtdb_connect', ok: true },
  ]);
});

test('a rejected token, an interrupted sign-in and an unreachable database end the attempt', async () => {
  const access = {
    apiKey: SAMPLE_TOKENS.database,
    uid: 'u',
    databaseUrl: 'http://127.0.0.1:1?ns=a',
  };
  // 200 ms replaces the default of 20 seconds, since two of the attempts below run into the
  // timeout.
  const connector = createFirebaseRtdbConnector(200);
  await expect(connector.connect({ ...access, customToken: 'made up' })).rejects.toThrow();
  const customToken = `${SAMPLE_TOKENS.database}:u`;
  services.script(STALL);
  await expect(connector.connect({ ...access, customToken })).rejects.toThrow(
    'rtdb connect timeout',
  );
  // The message is the same as for the sign-in because one timer covers both stages of an attempt.
  await expect(connector.connect({ ...access, customToken })).rejects.toThrow(
    'rtdb connect timeout',
  );
});
