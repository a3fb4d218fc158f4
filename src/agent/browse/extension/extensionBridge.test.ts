/*
 * Runs the bridge over real sockets in temporary folders, with raw clients in place of the
 * extension, and then with runs and the messaging host on top of it. One test swaps the bridge for
 * a hand-written object, to record the time limits that a run asks for. The helpers register their
 * own cleanup, so that a test that fails halfway still closes what they opened. Steps are ordered
 * by waiting until a request, an event or a close has arrived, not by fixed pauses.
 */
import { once } from 'node:events';
import { statSync, writeFileSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { dirname, join } from 'node:path';
import { PassThrough } from 'node:stream';

import { expect, onTestFinished, test, vi } from 'vitest';

import { asRecord, type UnknownRecord } from '../../../shared/input.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { runNativeHost } from '../host/nativeHostRelay.ts';
import { type ExtensionBridge, startExtensionBridge } from './extensionBridge.ts';
import { listOpenTabs, openExtensionRun } from './extensionRun.ts';
import {
  encodeLine,
  encodeNative,
  LineDecoder,
  type FrameDecoder,
  NativeDecoder,
  readMessage,
} from './framing.ts';
import { resolveSocketPath } from './socketPath.ts';

/**
 * Needs a decoder of its own for each stream, because the decoder keeps the unfinished rest of a
 * message until the next bytes arrive.
 */
const readerOf = (decoder: FrameDecoder) => (bytes: Buffer) =>
  decoder.push(bytes).map((message) => asRecord(readMessage(message)));

/** Longer than any machine needs. */
const PATIENCE_MS = 600_000;
const HELLO = { event: 'hello', extensionId: 'abc', version: '1.2' };

async function newBridge(helloTimeoutMs = PATIENCE_MS) {
  // The bridge has to create the inner folder itself, which lets a later test check the folder's
  // mode.
  const socketPath = join(newTestFolder(), 'b', 'bridge.sock');
  const bridge = await startExtensionBridge(socketPath, { helloTimeoutMs });
  onTestFinished(() => bridge.close());
  return { bridge, socketPath };
}

/** A client of the socket, with the requests that the program sends it. */
async function newClient(socketPath: string, first = encodeLine(HELLO)) {
  const socket = connect(socketPath);
  onTestFinished(() => void socket.destroy());
  const requests: UnknownRecord[] = [];
  const read = readerOf(new LineDecoder());
  socket.on('data', (bytes) => requests.push(...read(bytes)));
  // Node throws an error event that nobody listens for, and some tests make the bridge cut the
  // connection.
  socket.on('error', () => undefined);
  await once(socket, 'connect');
  socket.write(first);
  return {
    socket,
    requests,
    say: (message: unknown) => socket.write(encodeLine(message)),
    // Retries until the request has arrived. The index counts from 0 but the bridge's ids from 1,
    // so on a new bridge `request(0)` returns the message with id 1.
    request: (index: number) =>
      vi.waitFor(() => {
        expect(requests.length).toBeGreaterThan(index);
        return requests[index]!;
      }),
  };
}
const closed = (socket: Socket) =>
  new Promise((resolve) => {
    // The close event fires only once, so a listener that is added afterwards would wait forever.
    if (socket.closed) resolve(undefined);
    else socket.once('close', resolve);
  });

test('only one extension can connect at a time, and it answers requests in any order', async () => {
  const { bridge, socketPath } = await newBridge();
  const waits = bridge.waitForExtension(PATIENCE_MS);
  // The greeting arrives in two pieces, and the second includes the start of the next message.
  const { socket, say, request } = await newClient(socketPath, '{"event":"hel');
  // The version is a number here, and the bridge turns it into the text "2".
  socket.write('lo","extensionId":"abc","version":2}\n{"event":"ne');
  expect(await waits).toEqual({ extensionId: 'abc', version: '2' });
  const events: unknown[] = [];
  // Listening starts before the rest of the second message is written, so the event can't be
  // missed.
  bridge.onEvent((event) => events.push(event));
  socket.write('ws"}\n');
  await vi.waitFor(() => expect(events).toEqual([{ event: 'news' }]));

  const second = await newClient(socketPath);
  await closed(second.socket);

  // The parameters try to set `id` and `op` themselves, but the bridge's own values win: the
  // client sees id 1 and op "a".
  const answers = [bridge.request('a', { id: 9, op: 'x' }), bridge.request('b')];
  expect(await request(0)).toEqual({ id: 1, op: 'a' });
  await request(1);
  // Answered in reverse order, so only the ids can match the answers to their requests.
  say({ id: 2, ok: false, error: 'no' });
  say({ id: 1, ok: true, result: 'yes' });
  await expect(answers[0]).resolves.toBe('yes');
  await expect(answers[1]).rejects.toThrow('no');

  const lost = bridge.request('c');
  await request(2);
  socket.destroy();
  await expect(lost).rejects.toThrow('extension disconnected');
  // No wait is needed: the bridge rejects the request and sends this event in the same close
  // handler, and the code after the rejection runs only when that handler is done.
  expect(events.at(-1)).toEqual({ event: 'extensionGone' });
  await expect(bridge.request('d')).rejects.toThrow('Kelvo extension is not connected');
  const next = await newClient(socketPath);
  await bridge.waitForExtension(PATIENCE_MS);
  // Nobody answers this request, so it fails when the bridge closes after the test. Without the
  // catch, that would be an unhandled rejection.
  void bridge.request('e').catch(() => undefined);
  // The requests a, b and c took the ids 1 to 3. The bridge refused d before it counted, so e gets
  // 4.
  expect(await next.request(0)).toEqual({ id: 4, op: 'e' });
});

// Only silence has to be ended by the timer, so only the first row sets a short limit. The others
// get the long default, which proves that the words themselves cause the disconnection. The
// endless line has 100,000 bytes and no line feed, more than the 65,536 allowed before the
// greeting.
test.each([
  ['nothing', '', 200],
  ['something other than JSON', 'GET / HTTP/1.1\r\n\r\n'],
  ['an answer', encodeLine({ id: 1, ok: true, result: {} })],
  ['a greeting without an id', encodeLine({ event: 'hello' })],
  ['an endless line', 'x'.repeat(100_000)],
])('disconnects a foreign program that sends %s', async (_what, words, helloTimeoutMs?: number) => {
  const { bridge, socketPath } = await newBridge(helloTimeoutMs);
  const { socket } = await newClient(socketPath, words);
  await closed(socket);
  expect(bridge.connected()).toBe(false);
});

test('no other user can reach the socket', async () => {
  const { socketPath } = await newBridge();
  // The mask removes the bits for the file type and leaves the permissions.
  expect(statSync(socketPath).mode & 0o777).toBe(0o600);
  expect(statSync(dirname(socketPath)).mode & 0o777).toBe(0o700);
  expect(resolveSocketPath('/data')).toBe('/data/browse-bridge/bridge.sock');
  const uid = process.getuid?.();
  // The limit counts bytes: each "ä" takes two, so the preferred path has 1 + 90 + 26 = 117 bytes,
  // more than 103, although it has only 72 characters.
  expect(resolveSocketPath(`/${'ä'.repeat(45)}`)).toBe(`/tmp/kelvo-browse-${uid}/bridge.sock`);
});

test('a run that opens after its time limit is closed, so that it doesn’t block later ones', async () => {
  const { bridge, socketPath } = await newBridge();
  const { say, request } = await newClient(socketPath);
  await bridge.waitForExtension(PATIENCE_MS);
  // Replaced only after the extension has connected, and before the run opens, so that the
  // request's timer is a fake one.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const opening = openExtensionRun(bridge, { startUrl: 'about:blank', allowedHosts: [] });
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const failure = expect(opening).rejects.toThrow('extension request openRun timed out');
  vi.advanceTimersByTime(30_000);
  await failure;
  // The polling in `request` should run on real time again.
  vi.useRealTimers();
  const { id } = await request(0);
  // The request has already failed, so this answer goes to its `onLate`, which closes the run.
  say({ id, ok: true, result: { runId: 'late' } });
  expect(await request(1)).toMatchObject({ op: 'closeRun', runId: 'late' });
});

test('a run reports how it ended, and a browser that isn’t connected has no tabs', async () => {
  const { bridge, socketPath } = await newBridge();
  // Returns without sending anything, so the first request that the client sees is still
  // `openRun`.
  expect(await listOpenTabs(bridge)).toEqual([]);
  const { say, request } = await newClient(socketPath);
  await bridge.waitForExtension(PATIENCE_MS);
  const opening = openExtensionRun(bridge, { startUrl: 'about:blank', allowedHosts: [] });
  say({ id: (await request(0))['id'], ok: true, result: { runId: 'r' } });
  const run = await opening;
  // Sent only after the run has opened, because it listens for events from then on. The first
  // event names another run and must not end this one.
  say({ event: 'runEnded', runId: 'another' });
  say({ event: 'hostViolation', runId: 'r', url: 'https://a.test/' });
  say({ event: 'runEnded', runId: 'r', reason: 'stopped' });
  expect(await run.ended).toBe('stopped');
  expect([run.takeBlockedUrl(), run.takeBlockedUrl()]).toEqual(['https://a.test/', undefined]);
});

test('a hanging page delays its run only once, until another page is opened', async () => {
  const limits: (number | undefined)[] = [];
  const hangs = new Set(['Runtime.evaluate', 'Page.captureScreenshot']);
  // The answer to every command of the driver.
  const answer = {
    data: '',
    entries: [],
    frameTree: { frame: { id: 'f' } },
    result: { value: 'complete' },
  };
  const { driver } = await openExtensionRun(
    {
      onEvent: () => () => undefined,
      request: async (op: string, { method }: UnknownRecord = {}, limitMs?: number) => {
        if (op === 'cdp') limits.push(limitMs);
        // The run recognises a hanging page by the words "timed out" in the error.
        if (hangs.has(String(method))) throw new Error(`extension request cdp timed out`);
        return op === 'openRun' ? { runId: 'r' } : answer;
      },
    } as unknown as ExtensionBridge,
    { startUrl: 'about:blank', allowedHosts: [] },
  );
  const look = () => driver.screenshot('png').catch(() => undefined);
  await look();
  await look();
  await driver.url();
  // The first screenshot gets the full minute and times out. After that, the second one and the
  // command for the address get five seconds each.
  expect(limits).toEqual([60_000, 5_000, 5_000]);
  hangs.clear();
  await driver.goto('https://a.test/');
  // Drops the limits of the navigation itself, so that only the next screenshot is checked.
  limits.length = 0;
  await look();
  expect(limits).toEqual([60_000]);
});

/** A messaging host, as the browser sees it. */
function newHost(socketPath: string) {
  const [stdin, stdout] = [new PassThrough(), new PassThrough()];
  const received: unknown[] = [];
  const read = readerOf(new NativeDecoder());
  stdout.on('data', (bytes: Buffer) => received.push(...read(bytes)));
  const onFailure = vi.fn();
  const { stop } = runNativeHost({ socketPath, stdin, stdout, retryMs: 20 }, onFailure);
  onTestFinished(stop);
  return {
    received,
    onFailure,
    stdin,
    say: (message: unknown) => stdin.write(encodeNative(message)),
  };
}

test('the messaging host connects again whenever the program restarts', async () => {
  const socketPath = join(newTestFolder(), 'bridge.sock');
  // Left behind by a program that crashed.
  writeFileSync(socketPath, '');
  const host = newHost(socketPath);
  host.say(HELLO);
  // The program isn't running yet. The greeting must still reach it later, but this event must
  // not, as the empty list of events below shows.
  host.say({ event: 'lost' });
  const first = await startExtensionBridge(socketPath, { helloTimeoutMs: PATIENCE_MS });
  const events: unknown[] = [];
  first.onEvent((event) => events.push(event));
  expect(await first.waitForExtension(PATIENCE_MS)).toEqual({ extensionId: 'abc', version: '1.2' });
  // 6,000,000 bytes, far above the limit before the greeting, and long enough to arrive in many
  // pieces, which may split a character.
  const longResult = 'ä'.repeat(3_000_000);
  const answer = first.request('look');
  await vi.waitFor(() => expect(host.received).toEqual([{ id: 1, op: 'look' }]));
  host.say({ id: 1, ok: true, result: longResult });
  expect(await answer).toBe(longResult);
  expect(events).toEqual([]);

  // A second browser profile has its own host, which waits for its turn.
  const second = newHost(socketPath);
  second.say({ ...HELLO, extensionId: 'second' });
  await first.close();
  await vi.waitFor(() => expect(host.received.at(-1)).toEqual({ event: 'desktopGone' }));
  // The first host has to go before the program starts again, or it could take the only place
  // before the second.
  host.stdin.end();
  const next = await startExtensionBridge(socketPath, { helloTimeoutMs: PATIENCE_MS });
  onTestFinished(() => next.close());
  expect(await next.waitForExtension(PATIENCE_MS)).toMatchObject({ extensionId: 'second' });
});

test('the host ends if the browser sends anything but messages', async () => {
  const host = newHost(join(newTestFolder(), 'bridge.sock'));
  // Read as a little-endian length, the first four bytes mean 4,294,967,295, far more than a
  // message may have.
  host.stdin.write(Buffer.from([255, 255, 255, 255, 1]));
  await vi.waitFor(() => expect(host.onFailure).toHaveBeenCalledTimes(1));
});
