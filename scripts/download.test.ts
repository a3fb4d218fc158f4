/*
 * Runs `download` against a local server whose answers each test supplies. The helper describes
 * random content by its size and hash, and returns functions that start a download and look at the
 * folder. Each run from one helper call uses the same folder, so a test can let an attempt fail
 * and see what the next one makes of the remains.
 */
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer, type RequestListener, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';

import { expect, onTestFinished, test, vi } from 'vitest';

import { newTestFolder } from '../src/shared/testFolder.ts';
import { holdTimers } from '../src/shared/testTimers.ts';
import { download } from './download.ts';

const content = randomBytes(300_000);

/** Returns a function that downloads the content from a server that answers in this way. */
async function downloadFrom(answer: RequestListener) {
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  const server = createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    // Answers that a test left unfinished would otherwise keep the server open.
    server.closeAllConnections();
    server.close();
  });
  const folder = newTestFolder();
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const file = {
    url: `${origin}/model`,
    bytes: content.length,
    sha256: createHash('sha256').update(content).digest('hex'),
  };
  return {
    server,
    origin,
    files: () => readdirSync(folder),
    isThere: () => readFileSync(join(folder, 'model')).equals(content),
    run: (onProgress?: (received: number) => void) =>
      download(file, join(folder, 'model'), onProgress),
  };
}

test('a download continues after the connection was lost or has stalled', async () => {
  const starts: number[] = [];
  let reply: ServerResponse | undefined;
  const { run, files, isThere } = await downloadFrom((request, response) => {
    // The range has to survive this redirect, as only requests for the copy are counted.
    if (request.url === '/model') return response.writeHead(302, { location: '/copy' }).end();
    // Without a range this would be NaN, so the expected 0 shows that even the first request asks
    // for one.
    const start = Number(/\d+/.exec(request.headers.range ?? '')?.[0]);
    starts.push(start);
    reply = response.writeHead(206, { 'content-length': content.length - start });
    // The first two answers send 100,000 bytes each and stay open, although their length promises
    // more; the third sends the rest and ends.
    return starts.length === 3
      ? response.end(content.subarray(start))
      : response.write(content.subarray(start, starts.length * 100_000));
  });
  holdTimers();
  // The first run loses its connection at 100,000 bytes. The second gets as far as 200,000, a size
  // that includes the part kept from the first, and then sees 30 seconds pass at once.
  await expect(run((size) => size === 100_000 && reply?.destroy())).rejects.toThrow('terminated');
  await expect(run((size) => size === 200_000 && vi.advanceTimersByTime(30_000))).rejects.toThrow(
    'stalled',
  );
  expect(files()).toEqual(['model.part']);
  await run();
  expect([starts, files(), isThere()]).toEqual([[0, 100_000, 200_000], ['model'], true]);
});

test('a download goes through the proxy that npm’s settings name', async () => {
  const { server, origin, run, isThere } = await downloadFrom((_request, response) =>
    response.end(content),
  );
  const reached: unknown[] = [];
  // The server is its own proxy: it accepts the tunnel, then treats the socket as a new connection
  // to itself, so the request inside reaches the same listener.
  server.on('connect', ({ url }, socket: Duplex) => {
    reached.push(url);
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    server.emit('connection', socket);
  });
  vi.stubEnv('npm_config_proxy', origin);
  onTestFinished(() => void vi.unstubAllEnvs());
  await run();
  expect([reached, isThere()]).toEqual([[new URL(origin).host], true]);
});

// The second case has the right length, so only the hash gives it away. The last sends the right
// content, so the status alone must be enough to refuse it.
test.each<[string, (response: ServerResponse) => void, string]>([
  ['a web page', (response) => response.end('<html>Please sign in'), 'sent a different file'],
  ['another file', (response) => response.end(randomBytes(300_000)), 'sent a different file'],
  ['too much', (response) => response.end(randomBytes(900_000)), 'sent a different file'],
  ['an error', (response) => response.writeHead(503).end(content), 'answered with status 503'],
])('%s is never kept, and the next download succeeds', async (_name, answerWrongly, reason) => {
  let isWrong = true;
  const { run, files, isThere } = await downloadFrom((_request, response) =>
    isWrong ? answerWrongly(response) : response.end(content),
  );
  await expect(run()).rejects.toThrow(reason);
  // Only the final name is ruled out here. The run below then shows that nothing left behind
  // spoils the next download.
  expect(files()).not.toContain('model');
  isWrong = false;
  await run();
  expect([files(), isThere()]).toEqual([['model'], true]);
});
