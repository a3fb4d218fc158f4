import type { BridgeHost } from '../bridgeHost.ts';
import { BRIDGE_HOST_GLOBAL } from '../findBridgeHost.ts';
import { createWireCodec, type WireCodec } from './wireCodec.ts';
import { createWorldLink, type WorldLink } from './worldLink.ts';

/** The world of the bridge script: its own global objects, out of reach for the page's scripts. */
export const BRIDGE_WORLD = 'kelvo-bridge';
/** The function in that world that carries a page's message to the program. */
export const TO_PROGRAM = 'kelvoToProgram';
/** The function in that world that takes a message of the program. */
export const FROM_PROGRAM = 'kelvoFromProgram';

/** What a page says to the program. */
export type PageMessage =
  | readonly ['invoke', id: number, channel: string, args: unknown[]]
  | readonly ['send', channel: string, args: unknown[]];

/** What the program says to a page. */
export type ProgramMessage =
  | readonly ['reply', id: number, value: unknown]
  | readonly ['failure', id: number, error: string]
  | readonly ['push', channel: string, args: unknown[]];

export type HostFacts = Pick<BridgeHost, 'argv' | 'env' | 'execPath' | 'platform' | 'isPackaged'>;

/** What every new document of a page runs before its own scripts, in this order. */
export interface PageScripts {
  /** Runs in the page's own world. */
  readonly pageWorld: string;
  /** Runs in `BRIDGE_WORLD`. */
  readonly bridgeWorld: string;
}

/** The page's own world: publishes what the bridge script lends. */
function setUpPageWorld(
  linkWorlds: typeof createWorldLink,
  names: { own: string; other: string },
): void {
  const freeze = (value: unknown): unknown => {
    if (typeof value === 'function') return Object.freeze(value);
    if (typeof value !== 'object' || value === null) return value;
    if (Object.prototype.toString.call(value) === '[object Object]' || Array.isArray(value)) {
      Object.values(value).forEach(freeze);
      Object.freeze(value);
    }
    return value;
  };
  linkWorlds(names, (name: string, object: unknown) => {
    Object.defineProperty(globalThis, name, { value: freeze(object), enumerable: true });
  });
}

/** The bridge script's world: makes its host. */
function setUpBridgeWorld(
  linkWorlds: typeof createWorldLink,
  names: { own: string; other: string },
  codec: WireCodec,
  facts: HostFacts,
  globals: { host: string; toProgram: string; fromProgram: string },
): void {
  const world = globalThis as unknown as Record<string, unknown>;
  const link: WorldLink = linkWorlds(names, () => undefined);
  const toProgram = world[globals.toProgram] as (text: string) => void;
  const tell = (message: PageMessage) => toProgram(codec.encode(message));
  const requests = new Map<
    number,
    { resolve: (value: unknown) => void; reject: (error: Error) => void }
  >();
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  let lastId = 0;

  world[globals.fromProgram] = (text: string) => {
    const message = codec.decode(text) as ProgramMessage;
    if (message[0] === 'push') {
      for (const listener of listeners.get(message[1]) ?? []) listener(...message[2]);
      return;
    }
    const request = requests.get(message[1]);
    requests.delete(message[1]);
    if (message[0] === 'reply') request?.resolve(message[2]);
    else request?.reject(new Error(message[2]));
  };

  const host: BridgeHost = {
    ...facts,
    pageUrl: location.href,
    lend: (name, object) => void link.call(name, object),
    invoke: (channel, ...args) =>
      new Promise((resolve, reject) => {
        lastId += 1;
        tell(['invoke', lastId, channel, args]);
        requests.set(lastId, { resolve, reject });
      }),
    send: (channel, ...args) => tell(['send', channel, args]),
    on(channel, listener) {
      // A listener added twice is called twice, and each end takes away its own.
      const own = (...args: unknown[]) => listener(...args);
      const all = listeners.get(channel) ?? new Set();
      listeners.set(channel, all.add(own));
      return () => void all.delete(own);
    },
  };
  world[globals.host] = host;
}

/**
 * Functions go as their own text; some development runners wrap inner ones in a helper that names them.
 */
export function pageScripts(secret: string, facts: HostFacts, bridgeScript: string): PageScripts {
  const page = `${secret}-page`;
  const bridge = `${secret}-bridge`;
  const helpers = 'const __name = (value) => value;';
  const globals = { host: BRIDGE_HOST_GLOBAL, toProgram: TO_PROGRAM, fromProgram: FROM_PROGRAM };
  const literal = (value: unknown) => JSON.stringify(value);
  const link = String(createWorldLink);
  return {
    pageWorld: `(() => { ${helpers}
      (${String(setUpPageWorld)})(${link}, ${literal({ own: page, other: bridge })});
    })()`,
    bridgeWorld: `if (window === top) { (() => { ${helpers}
      (${String(setUpBridgeWorld)})(${link}, ${literal({ own: bridge, other: page })},
        (${String(createWireCodec)})(), ${literal(facts)}, ${literal(globals)});
    })();
    (() => { ${bridgeScript}
    })(); }`,
  };
}
