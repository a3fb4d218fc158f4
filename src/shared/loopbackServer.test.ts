/*
 * Drives a server from createLoopbackServer over real HTTP connections: its routes, the hosts and
 * origins it admits, its error replies, and starting and stopping. Before each test a free port is
 * found and a new server is created on it, but not started, so each test calls `start` itself.
 * Requests go through send, which shares one keep-alive agent per test.
 */
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { Agent, request as httpRequest } from 'node:http';
import { createServer } from 'node:net';

import { afterEach, beforeEach, expect, it, vi } from 'vitest';

import { createLoopbackServer, jsonReply, type LoopbackServer } from './loopbackServer.ts';

const PAGE = 'https://app.kelvo.example';

let server: LoopbackServer;
let port: number;
/** Each test has its own, because the last test's server may have had the same port. */
let connections: Agent;

beforeEach(async () => {
  connections = new Agent({ keepAlive: true });
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  // Must come first, since the server takes this port as its default.
  port = await freePort();
  server = createLoopbackServer({
    name: 'Test',
    defaultPort: port,
    allowedOrigins: [PAGE],
    routes: [
      {
        method: 'POST',
        path: '/api/things/:id/part',
        answer: ({ params, query, queryInteger, body }) =>
          jsonReply({ id: params['id'], q: query('q'), n: queryInteger('n'), body }, 201),
      },
      {
        method: 'GET',
        path: '/api/broken',
        // The message must not show up in the reply, which is compared with a general one below.
        answer: () => Promise.reject(new Error('a secret reason')),
      },
    ],
  });
});

afterEach(async () => {
  await server.stop();
  vi.restoreAllMocks();
});

/**
 * `%C3%A5` is "å" and `%2F` a slash. The slash must not split the path, so `id` has to arrive as
 * "blå/b".
 */
const THING = '/api/things/bl%C3%A5%2Fb/part?q=x&n=12abc&n2=3';

it('passes on the variable parts of the path, the query and the JSON body', async () => {
  await server.start();
  const body = { a: [1] };
  expect(await send('POST', THING, {}, JSON.stringify(body))).toMatchObject({
    status: 201,
    json: { id: 'blå/b', q: 'x', n: 12, body },
  });
  // A repeated `q`, an `n` without digits and a missing body all come out as undefined, which JSON
  // leaves out.
  expect((await send('POST', '/api/things/1/part?q=x&q=y&n=no')).json).toEqual({ id: '1' });
});

it('answers only loopback hosts, and only pages that are allowed to call', async () => {
  await server.start();
  // Otherwise every machine in the network could connect.
  await expect(fetch(`http://[::1]:${port}/`)).rejects.toThrow();
  const refused = { status: 403, json: { error: { code: 'CORS_ERROR' } } };
  // Some of these begin with an admitted name, so comparing only the start of a host or origin
  // would let them in.
  for (const headers of [
    { host: `evil.example:${port}` },
    { host: 'localhost.evil.example' },
    { origin: 'https://evil.example' },
    { origin: 'null' },
    { origin: `${PAGE}.evil.example` },
  ]) {
    expect(await send('POST', THING, headers)).toMatchObject(refused);
  }
  // Host names ignore case. This request also has no origin, which is accepted.
  expect(await send('POST', THING, { host: `LOCALHOST:${port}` })).toMatchObject({ status: 201 });
  const admitted = { 'access-control-allow-origin': PAGE };
  expect(await send('POST', THING, { origin: PAGE })).toMatchObject({
    status: 201,
    headers: { ...admitted, 'access-control-allow-credentials': 'true' },
  });
  // The preflight is answered although the path only has a route for POST.
  expect(await send('OPTIONS', THING, { origin: PAGE })).toMatchObject({
    status: 204,
    headers: admitted,
  });
});

it('distinguishes unknown endpoints, invalid bodies and failures, without their reasons', async () => {
  await server.start();
  const failed = { error: { code: 'INTERNAL_ERROR', message: 'Internal server error' } };
  // The first path exists, but only for POST. Cut-off JSON, a body of 5 million characters and a
  // rejected route all give the same reply, so a caller can't tell them apart.
  for (const [method, path, body, status, json] of [
    ['GET', THING, undefined, 404, { error: { code: 'NOT_FOUND', message: 'Endpoint not found' } }],
    ['GET', '/api/broken', undefined, 500, failed],
    ['POST', THING, '{"a":', 500, failed],
    ['POST', THING, JSON.stringify('x'.repeat(5_000_000)), 500, failed],
  ] as const) {
    expect(await send(method, path, {}, body)).toMatchObject({ status, json });
  }
  // Uses the same connection as the large body.
  expect(await send('GET', THING)).toMatchObject({ status: 404 });
});

it('runs once, says if its port is taken, and can start again', async () => {
  const other = createServer().listen(port, '127.0.0.1');
  // `listen` returns before the port is taken, so starting the server at once could win the race.
  await vi.waitFor(() => expect(other.listening).toBe(true));
  await expect(server.start()).rejects.toThrow(`Port ${port} is already in use`);
  expect(server.isRunning()).toBe(false);
  other.close();

  // Port 0 doesn't let the system choose here: the server uses its default port.
  expect(await server.start({ port: 0 })).toBe(port);
  expect(await server.start({ port: 1 })).toBe(1);
  expect(server.isRunning()).toBe(true);
  await server.stop();
  expect(server.isRunning()).toBe(false);
  // Shows that the port is really released, not only that `isRunning` says so.
  await expect(send('GET', '/')).rejects.toThrow('ECONNREFUSED');
  expect(await server.start()).toBe(port);
});

/** With `fetch`, no test could set the host or the origin. */
function send(method: string, path: string, headers = {}, body?: string) {
  return new Promise<{ status: number; headers: unknown; json: unknown }>((resolve, reject) => {
    // Spread before the caller's headers, so that a test can replace it.
    const type = body === undefined ? {} : { 'content-type': 'application/json' };
    const request = httpRequest({
      agent: connections,
      port,
      host: '127.0.0.1',
      method,
      path,
      headers: { ...type, ...headers },
    });
    request.on('error', reject).on('response', (response) => {
      let text = '';
      response.on('data', (part) => (text += String(part)));
      response.on('end', () => {
        // A reply such as the 204 to a preflight has no body, and JSON.parse would throw for an
        // empty text.
        const json: unknown = text ? JSON.parse(text) : undefined;
        resolve({ status: response.statusCode ?? 0, headers: response.headers, json });
      });
    });
    request.end(body);
  });
}

/**
 * Below the range from which the system assigns ports, so that no other test gets it before the server
 * does.
 */
async function freePort(): Promise<number> {
  // The upper bound is exclusive, so the highest port is 29,999.
  const free = randomInt(20_000, 30_000);
  const probe = createServer().listen(free, '127.0.0.1');
  // `once` rejects if the probe emits `error`, which is how a port in use becomes false.
  const isFree = await once(probe, 'listening').then(
    () => true,
    () => false,
  );
  // Draws another number until a port can be opened.
  if (!isFree) return await freePort();
  // The port has to be free again before it is returned, or the server's own start would find it
  // in use.
  await new Promise((resolve) => probe.close(resolve));
  return free;
}
