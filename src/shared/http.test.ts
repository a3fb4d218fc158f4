import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';

import { expect, test } from 'vitest';

import { httpRequest } from './http.ts';

test('a token that can’t be sent in a header fails the request, and is not quoted', async () => {
  // Headers refuses a line break inside a value and any character above 255, so both tokens throw
  // before a connection to port 1 is tried.
  for (const token of ['first-half\nsecond-half', 'token-with-a-✓']) {
    const reply = await httpRequest(fetch, { url: 'http://127.0.0.1:1', token, timeoutMs: 60_000 });
    // `network` is the reason httpRequest starts with, so an exception while it builds the headers
    // gets it too.
    expect(reply).toMatchObject({ ok: false, status: 0, reason: 'network' });
    expect(JSON.stringify(reply)).not.toMatch(/half|token-with/);
  }
});

test('the method, headers and bytes are sent, and bytes are returned', async () => {
  await using server = await serve((request, response) => {
    response.writeHead(201, { 'x-method': request.method, 'x-kind': request.headers['x-kind'] });
    request.pipe(response);
  });
  // 255 and 128 aren't valid UTF-8 here, so a body that was turned into text on the way would come
  // back changed.
  const bytes = Buffer.from([0, 255, 10, 128]);
  const reply = await httpRequest(fetch, {
    url: server.url,
    method: 'PUT',
    headers: { 'x-kind': 'picture' },
    body: bytes,
    timeoutMs: 60_000,
  });
  // Only a failure has `reason`, so this also narrows the type for the lines below.
  if ('reason' in reply) throw new Error(reply.error);
  expect(reply).toMatchObject({ ok: true, status: 201, json: undefined });
  expect([reply.headers.get('x-method'), reply.headers.get('x-kind')]).toEqual(['PUT', 'picture']);
  expect(reply.bytes.equals(bytes)).toBe(true);
});

test('a reply that is too long, never ends or is no longer wanted ends with a reason', async () => {
  await using server = await serve((_request, response) => {
    response.writeHead(200);
    // The response is never ended, so each request can only finish through its own limit. 1000
    // bytes are one more than the first request accepts.
    response.write('x'.repeat(1000));
  });
  const request = { url: server.url, timeoutMs: 60_000 };
  const wanted = new AbortController();
  const replies = Promise.all([
    httpRequest(fetch, { ...request, maxBytes: 999 }),
    httpRequest(fetch, { ...request, timeoutMs: 100 }),
    httpRequest(fetch, { ...request, signal: wanted.signal }),
    httpRequest(fetch, { ...request, signal: AbortSignal.abort() }),
  ]);
  // Ends the third request while it waits for more of the body. The fourth signal is aborted
  // before the call and fires no event, so httpRequest has to look at its state.
  setTimeout(() => wanted.abort(), 100);
  expect((await replies).map((reply) => 'reason' in reply && reply.reason)).toEqual([
    'size',
    'timeout',
    'aborted',
    'aborted',
  ]);
});

test('neither a key nor the body is sent on to another host', async () => {
  const seen: string[] = [];
  await using elsewhere = await serve((_request, response) => {
    seen.push('elsewhere');
    response.end('{}');
  });
  // The same machine under another name, which counts as a different host.
  const otherHost = elsewhere.url.replace('127.0.0.1', 'localhost');
  await using server = await serve((request, response) => {
    seen.push(`${request.method} ${request.url}`);
    // `/moved` isn't in the table and answers 200, which ends the redirect. Status 308 keeps the
    // method and body, unlike 302.
    const location = { '/': '/moved', '/away': otherHost }[request.url ?? ''];
    if (location !== undefined) response.writeHead(308, { location });
    response.end('{}');
  });
  const headers = { 'X-Own-Token': 'a-key' };
  const ask = async (path: string, more = {}) => {
    const url = server.url + path;
    return (await httpRequest(fetch, { url, timeoutMs: 60_000, ...more })).status;
  };
  expect(await ask('', { headers })).toBe(200);
  expect(await ask('', { method: 'POST', json: {} })).toBe(200);
  // A request with headers or a body goes through withinHost, so the redirect itself comes back as
  // the reply.
  expect(await ask('away', { headers })).toBe(308);
  expect(await ask('away', { method: 'POST', json: {} })).toBe(308);
  // Has to precede the last call, which does reach the other host and would add to the list.
  expect(seen).toEqual(['GET /', 'GET /moved', 'POST /', 'POST /moved', 'GET /away', 'POST /away']);
  // The address of an image may be anywhere.
  expect(await ask('away')).toBe(200);
});

async function serve(answer: RequestListener) {
  const server = createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    async [Symbol.asyncDispose]() {
      // Open responses, such as the endless one above, would otherwise keep `close` from being
      // emitted.
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
