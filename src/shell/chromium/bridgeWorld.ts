import type { BridgeHost } from '../bridgeHost.ts';
import type { PageMessage, PageServices, ProgramMessage } from './pageMessages.ts';
import type { PageWorld } from './pageWorld.ts';
import type { createWireCodec } from './wireCodec.ts';
import type { createWorldLink } from './worldLink.ts';

/** What the host passes to the program's bridge script. */
export type HostFacts = Pick<BridgeHost, 'argv' | 'env' | 'execPath' | 'platform' | 'isPackaged'>;

/** The names of what the bridge's world shares with the program and the bridge script. */
export interface BridgeGlobals {
  readonly host: string;
  /** Sends a message to the program. */
  readonly toProgram: string;
  /** Receives a message from the program. */
  readonly fromProgram: string;
  /** Returns a message that was too long to send. */
  readonly takeParcel: string;
}

/**
 * Creates the host of the bridge script. This function runs next to that script in the bridge's world,
 * where it is sent as text, so it can't use anything outside itself.
 */
export function setUpBridgeWorld(
  linkWorlds: typeof createWorldLink,
  names: { readonly own: string; readonly other: string },
  createCodec: typeof createWireCodec,
  facts: HostFacts,
  globals: BridgeGlobals,
): void {
  /** The program fetches longer texts itself, because sending them would block the page's scripts. */
  const PARCEL_LENGTH = 200_000;
  const world = globalThis as unknown as Record<string, unknown>;
  const codec = createCodec();
  const carry = world[globals.toProgram] as (text: string) => void;
  const parcels = new Map<number, Blob>();
  const requests = new Map<
    number,
    { resolve: (value: never) => void; reject: (error: Error) => void }
  >();
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  let lastId = 0;
  const stay = (event: Event) => event.preventDefault();

  function sendToProgram(message: PageMessage): void {
    const text = codec.encode(message);
    if (text.length < PARCEL_LENGTH) {
      carry(text);
      return;
    }
    lastId += 1;
    parcels.set(lastId, new Blob([text]));
    carry(String(lastId));
  }

  function request<Reply>(message: (id: number) => PageMessage): Promise<Reply> {
    return new Promise((resolve, reject) => {
      lastId += 1;
      const id = lastId;
      sendToProgram(message(id));
      requests.set(id, { resolve, reject });
    });
  }

  world[globals.takeParcel] = (id: number) => {
    const parcel = parcels.get(id);
    parcels.delete(id);
    return parcel;
  };
  world[globals.fromProgram] = (text: string) => {
    const message = codec.decode(text) as ProgramMessage;
    if (message[0] === 'hold') {
      // Only while it is needed: with such a listener, nobody could close a window whose page hangs.
      if (message[1]) addEventListener('beforeunload', stay);
      else removeEventListener('beforeunload', stay);
      return;
    }
    if (message[0] === 'push') {
      for (const listener of listeners.get(message[1]) ?? []) listener(...message[2]);
      return;
    }
    const waiting = requests.get(message[1]);
    requests.delete(message[1]);
    if (message[0] === 'reply') waiting?.resolve(message[2] as never);
    else waiting?.reject(new Error(message[2]));
  };

  const link = linkWorlds(names, () => undefined);
  const inPage = (task: keyof PageWorld, ...args: unknown[]) => void link.call(task, ...args);
  const openWindow = (url: string) => sendToProgram(['open', url]);
  const services: PageServices = {
    askForCapture: (permission, mediaTypes) =>
      request((id) => ['capture', id, permission, mediaTypes]),
    openWindow,
  };
  inPage('install', services);
  // Frames inside the page get no bridge.
  if (window !== top) return;

  addEventListener('focus', () => sendToProgram(['focus']));

  const host: BridgeHost = {
    ...facts,
    pageUrl: location.href,
    expose: (name, object) => inPage('publish', name, object),
    invoke: (channel, ...args) => request((id) => ['invoke', id, channel, args]),
    send: (channel, ...args) => sendToProgram(['send', channel, args]),
    openWindow,
    on(channel, listener) {
      // A listener that is added twice is called twice, and each end removes its own.
      const own = (...args: unknown[]) => listener(...args);
      const all = listeners.get(channel) ?? new Set();
      listeners.set(channel, all.add(own));
      return () => void all.delete(own);
    },
  };
  world[globals.host] = host;
}
