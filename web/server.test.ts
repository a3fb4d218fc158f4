/*
 * Checks the web server through real connections: who gets in, what a token gives access to, what
 * a records file preserves and how outages look to a client. Each test starts its own servers on
 * free ports, so they share no state unless they are given the same file. Most requests go through
 * `ask`, which includes the secret path; the access test builds its own to leave the secret out or
 * change the host.
 */
import { once } from 'node:events';
import { get, type IncomingMessage } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';

import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';

import { httpRequest } from '../src/shared/http.ts';
import { textField } from '../src/shared/input.ts';
import { newTestFolder } from '../src/shared/testFolder.ts';
import { SAMPLE_ACCOUNTS } from '../standins/backEnd/accounts.ts';
import { startWebServer, type WebServer } from './server.ts';

const [mira, tomas] = SAMPLE_ACCOUNTS as [(typeof SAMPLE_ACCOUNTS)[0], (typeof SAMPLE_ACCOUNTS)[0]];

async function start(recordsFile?: string): Promise<WebServer> {
  const server = await startWebServer({ port: 0, ...(recordsFile ? { recordsFile } : {}) });
  // Runs after a failed test too. `close` can be passed without its object because it doesn't use
  // `this`. The pairing test also closes its first server itself, so there it runs twice.
  onTestFinished(server.close);
  return server;
}

/**
 * Any `json`, even `{}`, makes this a POST; leaving it out makes a GET.
 */
const ask = (server: WebServer, path: string, token?: string, json?: unknown) =>
  httpRequest(fetch, {
    url: server.url + path,
    method: json === undefined ? 'GET' : 'POST',
    token,
    json,
    timeoutMs: 120_000,
  });

test('nothing is answered without the secret of this start, or for another machine’s name', async () => {
  // Each start draws its own secret, so the other server's path acts as an outdated address.
  const [server, earlier] = await Promise.all([start(), start()]);
  const { origin, pathname: secret } = new URL(server.url);
  const { pathname: oldSecret } = new URL(earlier.url);
  const evil = `evil.example:${server.port}`;
  // The connection still goes to this server; only the Host header claims another name.
  const statusOf = async (path: string, host = `localhost:${server.port}`) => {
    const [reply] = (await once(get(origin + path, { headers: { host } }), 'response')) as [
      IncomingMessage,
    ];
    reply.resume();
    return reply.statusCode;
  };
  for (const path of ['/dashboard', '/phone', '/sample/meeting.wav', '/api/standins']) {
    expect([await statusOf(path), await statusOf(oldSecret + path)], path).toEqual([403, 403]);
    expect(await statusOf(secret + path, evil), path).toBe(403);
  }
  expect(await statusOf(`${secret}/api/standins`)).toBe(200);
  expect(await statusOf('/terms')).toBe(200);

  // Here the secret travels as `ns` in the query, without the slash that `pathname` starts with. A
  // refused upgrade destroys the socket, which makes `once` reject and gives false.
  const listens = async (namespace: string, host = 'localhost') => {
    const address = `ws://localhost:${server.port}/.ws?v=5&ns=${namespace}`;
    const client = new WebSocket(address, { headers: { host } });
    const isOpen = await once(client, 'open').then(
      () => true,
      () => false,
    );
    client.terminate();
    return isOpen;
  };
  expect([await listens(secret.slice(1)), await listens('kelvo')]).toEqual([true, false]);
  expect(await listens(secret.slice(1), evil)).toBe(false);
});

test('it starts only if nobody else listens at an address of localhost, and nobody can later', async () => {
  const listen = async (address: string, port = 0) => {
    const other = createServer().listen(port, address);
    onTestFinished(() => void other.close());
    await once(other, 'listening');
    return (other.address() as AddressInfo).port;
  };
  const { port } = await start();
  for (const address of ['127.0.0.1', '::1']) {
    // The second reason is a machine without IPv6.
    await expect(listen(address, port)).rejects.toThrow(/EADDRINUSE|EADDRNOTAVAIL/);
    // Another program takes a port on just one of the two addresses, and the server must then
    // refuse to start. Without IPv6 there is nothing to take, so `::1` is skipped.
    const taken = await listen(address).catch(() => undefined);
    if (taken) await expect(startWebServer({ port: taken })).rejects.toThrow('EADDRINUSE');
  }
});

test('only the app policy can be read without a token', async () => {
  const server = await start();
  expect(await ask(server, '/api/desktop/app-policy')).toMatchObject({ status: 200 });
  for (const route of ['config-bundle?since=x', 'project-memory', 'validate']) {
    expect(await ask(server, `/api/desktop/${route}`)).toMatchObject({ status: 401 });
    expect(await ask(server, `/api/desktop/${route}`, 'made up')).toMatchObject({ status: 401 });
    expect(await ask(server, `/api/desktop/${route}`, mira.token)).toMatchObject({ status: 200 });
  }
});

test('a bundle is sent to programs that don’t have it yet', async () => {
  const server = await start();
  server.backEnd.bundle = { version: 'cloud 2' };
  const path = '/api/desktop/config-bundle?appVersion=1.0.0&since=';
  expect(await ask(server, `${path}old`, mira.token)).toMatchObject({
    json: { version: 'cloud 2' },
  });
  // `cloud%202` is decoded to `cloud 2`, which equals the current version, so there is nothing to
  // send.
  expect(await ask(server, `${path}cloud%202`, mira.token)).toMatchObject({ status: 304 });
});

test('records are stored once, under the user of the token, and survive a restart', async () => {
  const recordsFile = join(newTestFolder(), 'records.ndjson');
  const server = await start(recordsFile);
  server.backEnd.refuses = (record) => record['id'] === 'refused';

  // The records name the second account, but are sent with the first one's token, which must
  // decide.
  const records = ['first', 'refused', 'second'].map((id) => ({ id, userId: tomas.id }));
  // The repeated sync must accept the same ids again without storing them twice, so a program can
  // resend after a lost reply.
  for (let time = 0; time < 2; time++) {
    const reply = await ask(server, '/api/desktop/memory/sync', mira.token, { records });
    expect(reply).toMatchObject({ json: { acceptedIds: ['first', 'second'] } });
  }

  // The second server starts after both syncs and reads the same file, so the loop compares the
  // records in memory with those on disk.
  for (const each of [server, await start(recordsFile)]) {
    expect(each.backEnd.recordsOf(mira.id).map((record) => record['id'])).toEqual([
      'first',
      'second',
    ]);
    expect(each.backEnd.recordsOf(tomas.id)).toEqual([]);
  }
});

test('a phone stays paired after a restart, with its questions, until it is unpaired', async () => {
  const recordsFile = join(newTestFolder(), 'records.ndjson');
  const first = await start(recordsFile);
  const pairingCode = first.backEnd.phone.newPairingCode(tomas);
  const paired = await ask(first, '/api/phone/pair', undefined, { pairingCode });
  const token = 'json' in paired ? textField(paired.json, 'token') : undefined;
  await ask(first, '/api/phone/questions', token, { id: 'q', question: 'Who is on call?' });
  await first.close();

  const second = await start(recordsFile);
  expect(await ask(second, '/api/mobile/dispatch?status=pending', tomas.token)).toMatchObject({
    json: { items: [{ kind: 'question', payload: { id: 'q' } }] },
  });
  // The empty object makes this a POST. Afterwards the same token, which worked before the
  // restart, must get 401.
  expect(await ask(second, '/api/phone/unpair', token, {})).toMatchObject({ status: 200 });
  expect(await ask(second, '/api/phone/questions', token)).toMatchObject({ status: 401 });
});

test('it can fail in both ways and recover', async () => {
  const server = await start();
  const policy = () => ask(server, '/api/desktop/app-policy');
  server.availability = 'unavailable';
  expect(await policy()).toMatchObject({ status: 503 });
  expect(await ask(server, '/dashboard')).toMatchObject({ status: 200 });
  // The server keeps listening but drops each request's socket, so the client sees a network
  // failure with status 0, and setting `up` is enough to recover.
  server.availability = 'unreachable';
  expect(await policy()).toMatchObject({ status: 0, reason: 'network' });
  server.availability = 'up';
  expect(await policy()).toMatchObject({ status: 200 });
});
