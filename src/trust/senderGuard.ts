import type { IpcMain, IpcMainEvent, IpcMainInvokeEvent } from 'electron';

import { documentUrl, isTrustedAppUrl } from './appOrigin.ts';

/** A page of the program's own that may call only the channels with its prefix. */
interface LocalPage {
  /** The page's exact URL, without query or fragment. */
  readonly url: string;
  readonly channelPrefix: string;
}

export interface IpcSenderPolicy {
  readonly appOrigin: string;
  readonly localPages?: readonly LocalPage[];
}

/** The operations of a router that the guard replaces or uses. */
export type GuardableRouter = Pick<
  IpcMain,
  | 'handle'
  | 'handleOnce'
  | 'removeHandler'
  | 'on'
  | 'once'
  | 'addListener'
  | 'prependListener'
  | 'prependOnceListener'
  | 'off'
  | 'removeListener'
>;

type Listener = Parameters<IpcMain['on']>[1];
type Handler = Parameters<IpcMain['handle']>[1];
type CallEvent = Pick<IpcMainInvokeEvent | IpcMainEvent, 'senderFrame'>;

const guardedRouters = new WeakSet<object>();

/** Only a top frame on the app origin may call, or a local page on its own channels. */
export function isTrustedIpcSender(
  event: CallEvent,
  channel: string,
  policy: IpcSenderPolicy,
): boolean {
  const frame = frameOf(event);
  if (!frame || frame.isSubframe) return false;
  if (isTrustedAppUrl(frame.url, policy.appOrigin)) return true;
  const page = documentUrl(frame.url);
  return (policy.localPages ?? []).some(
    (local) => local.url === page && channel.startsWith(local.channelPrefix),
  );
}

/**
 * Makes every handler and listener that is registered from now on check its sender first. Changes the
 * router in place, and reads the policy on every call.
 */
export function guardMessageRouter<Router extends GuardableRouter>(
  router: Router,
  readPolicy: () => IpcSenderPolicy,
): Router {
  if (guardedRouters.has(router)) return router;
  guardedRouters.add(router);

  const handle = router.handle.bind(router);
  const append = router.on.bind(router);
  const prepend = router.prependListener.bind(router);
  const remove = router.removeListener.bind(router);

  function passes(event: CallEvent, channel: string): boolean {
    if (isTrustedIpcSender(event, channel, readPolicy())) return true;
    console.warn(
      `[ipc-guard] refused '${channel}' from untrusted sender (${describeSender(event)})`,
    );
    return false;
  }

  function addHandler(channel: string, handler: Handler, before: () => void = () => undefined) {
    handle(channel, (event, ...args) => {
      if (!passes(event, channel)) throw new Error(`IPC '${channel}' refused: untrusted sender`);
      before();
      return handler(event, ...args) as unknown;
    });
  }

  // Callers remove a listener by passing the original function, so its wrappers are remembered.
  const wrappers = new Map<string, WeakMap<Listener, Listener[]>>();

  function addListener(add: typeof append, isOneShot: boolean) {
    return (channel: string, listener: Listener): Router => {
      if (typeof channel !== 'string' || typeof listener !== 'function') {
        add(channel, listener);
        return router;
      }
      const wrapper: Listener = (event, ...args) => {
        if (!passes(event, channel)) return;
        if (isOneShot) {
          forget(channel, listener, wrapper);
          remove(channel, wrapper);
        }
        listener(event, ...args);
      };
      const ofChannel = wrappers.get(channel) ?? new WeakMap<Listener, Listener[]>();
      wrappers.set(channel, ofChannel);
      ofChannel.set(listener, [...(ofChannel.get(listener) ?? []), wrapper]);
      add(channel, wrapper);
      return router;
    };
  }

  function forget(channel: string, listener: Listener, wrapper: Listener): void {
    const ofChannel = wrappers.get(channel);
    const left = ofChannel?.get(listener)?.filter((other) => other !== wrapper) ?? [];
    ofChannel?.set(listener, left);
  }

  function removeListener(channel: string, listener: Listener): Router {
    const wrapper = wrappers.get(channel)?.get(listener)?.[0];
    if (wrapper) forget(channel, listener, wrapper);
    remove(channel, wrapper ?? listener);
    return router;
  }

  Object.assign(router, {
    handle: (channel: string, handler: Handler) => addHandler(channel, handler),
    handleOnce: (channel: string, handler: Handler) =>
      addHandler(channel, handler, () => router.removeHandler(channel)),
    on: addListener(append, false),
    addListener: addListener(append, false),
    prependListener: addListener(prepend, false),
    once: addListener(append, true),
    prependOnceListener: addListener(prepend, true),
    off: removeListener,
    removeListener,
  });
  return router;
}

/** Returns the calling frame, or undefined if it is gone, because reading a destroyed frame throws. */
function frameOf(event: CallEvent): { url: string; isSubframe: boolean } | undefined {
  try {
    const frame = event.senderFrame;
    if (!frame || typeof frame.url !== 'string') return undefined;
    return { url: frame.url, isSubframe: Boolean(frame.parent) };
  } catch {
    return undefined;
  }
}

/** Enough to identify the caller, but nothing of what it sent. */
function describeSender(event: CallEvent): string {
  const url = frameOf(event)?.url;
  if (!url) return 'no frame';
  if (!URL.canParse(url)) return 'unparseable';
  const { protocol, origin } = new URL(url);
  return protocol === 'http:' || protocol === 'https:' ? origin : protocol;
}
