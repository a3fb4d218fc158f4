/*
 * Runs the guard over an in-memory router and checks which senders get through, what is logged
 * about the rest, and how wrapped listeners are removed. `guardedRouter` builds a fresh router for
 * each test, so no handler or listener carries over, but the `warn` mock is shared and has to be
 * cleared in between. The tests register through the replaced methods, then send with `call` or
 * `message`, whose events hold nothing but a `senderFrame`.
 */
import { EventEmitter } from 'node:events';

import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { type GuardableRouter, guardMessageRouter } from './senderGuard.ts';

const APP = 'https://app.kelvo.example';
const CODING_PAGE = 'file:///program/agent/codingAgent/page/index.html';

type Frame = { url: string; parent: unknown } | null;
type Listener = (event: { senderFrame: Frame }, ...args: unknown[]) => void;

/** Does what the shell's router does, without a shell. */
class Router extends EventEmitter {
  readonly handlers = new Map<string, (event: unknown, ...args: unknown[]) => unknown>();
  handle(channel: string, handler: (event: unknown, ...args: unknown[]) => unknown) {
    this.handlers.set(channel, handler);
  }
  removeHandler(channel: string) {
    this.handlers.delete(channel);
  }
  /**
   * A null `url` stands for a frame that has gone, and any object as `parent` makes the caller a
   * subframe. Because this is async, an error that the guard throws synchronously becomes a
   * rejection.
   */
  async call(channel: string, url: string | null, parent: unknown = null) {
    return await this.handlers.get(channel)?.({
      senderFrame: url === null ? null : { url, parent },
    });
  }
  message(channel: string, url = APP) {
    this.emit(channel, { senderFrame: { url, parent: null } });
  }
}

function guardedRouter() {
  const router = new Router();
  const policy = {
    appOrigin: APP,
    localPages: [{ url: CODING_PAGE, channelPrefix: 'coding-agent-page:' }],
  };
  const guarded = guardMessageRouter(router as unknown as GuardableRouter, () => policy);
  // Finds the router in `guardedRouters` and returns at once, so the tests run on a router that
  // was passed in twice.
  guardMessageRouter(guarded, () => policy);
  // `on` must be bound after guarding. Earlier, it would be the emitter's own, which checks no
  // sender.
  return { router, on: router.on.bind(router) as (channel: string, listener: Listener) => void };
}

const warn = vi.fn();
// Without `void`, Vitest would take the returned spy for a cleanup function and call it.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(warn));
afterEach(() => {
  vi.restoreAllMocks();
  warn.mockReset();
});

test.each([
  ['the app page', 'memory:status', `${APP}/dashboard`, null, undefined],
  ['a frame inside the app page', 'memory:status', `${APP}/x`, {}, APP],
  [
    'another origin',
    'memory:status',
    'https://evil.example/?k=secret',
    null,
    'https://evil.example',
  ],
  [
    'the coding page on its own channel',
    'coding-agent-page:state',
    `${CODING_PAGE}?ref=1`,
    null,
    undefined,
  ],
  ['the coding page elsewhere', 'memory:status', CODING_PAGE, null, 'file:'],
  ['another local file', 'coding-agent-page:state', 'file:///tmp/index.html', null, 'file:'],
  ['a data document', 'memory:status', 'data:text/html,x', null, 'data:'],
  ['a frame that has gone', 'memory:status', null, null, 'no frame'],
])('judges a request from %s', async (_name, channel, url, parent, refusedAs) => {
  const { router } = guardedRouter();
  router.handle(channel, () => 'answer');
  if (refusedAs === undefined) {
    expect(await router.call(channel, url, parent)).toBe('answer');
    expect(warn).not.toHaveBeenCalled();
  } else {
    await expect(router.call(channel, url, parent)).rejects.toThrow(
      `IPC '${channel}' refused: untrusted sender`,
    );
    // Compares the whole list, so there is exactly one warning, and it names the origin without
    // the query.
    expect(warn.mock.calls).toEqual([
      [`[ipc-guard] refused '${channel}' from untrusted sender (${refusedAs})`],
    ]);
  }
});

// The guard's wrapper removes itself only after a sender passes. With the emitter's own `once`,
// the refused first message would already have used it up.
test('an untrusted message is dropped, and doesn’t use up a one-shot listener', () => {
  const { router } = guardedRouter();
  const heard = vi.fn();
  router.once('note', heard);
  router.message('note', 'https://evil.example');
  expect(heard).not.toHaveBeenCalled();
  router.message('note');
  router.message('note');
  expect(heard).toHaveBeenCalledTimes(1);
});

test('listeners are removed by their own function, the earliest first', () => {
  const { router, on } = guardedRouter();
  const heard = vi.fn();
  on('note', heard);
  on('note', heard);
  // Each `on` made its own wrapper, so this removes one and leaves one.
  router.removeListener('note', heard);
  router.message('note');
  expect(heard).toHaveBeenCalledTimes(1);
  router.off('note', heard);
  router.message('note');
  expect(heard).toHaveBeenCalledTimes(1);
});

test('a later removal doesn’t affect a one-shot listener that has already fired', () => {
  const { router, on } = guardedRouter();
  const heard = vi.fn();
  router.once('note', heard);
  on('note', heard);
  router.message('note');
  heard.mockClear();
  // Firing must also forget the one-shot wrapper. If it were still first in the list, this call
  // would pick it, and the listener added with `on` would stay.
  router.removeListener('note', heard);
  router.message('note');
  expect(heard).not.toHaveBeenCalled();
});
