import { randomUUID } from 'node:crypto';

import { BRIDGE_HOST_GLOBAL } from '../findBridgeHost.ts';
import { type BridgeGlobals, type HostFacts, setUpBridgeWorld } from './bridgeWorld.ts';
import { guardCapture, routeNewWindows, setUpPageWorld } from './pageWorld.ts';
import type { ProtocolSession } from './protocol.ts';
import { createWireCodec } from './wireCodec.ts';
import { createWorldLink } from './worldLink.ts';

/** The world of the bridge script: its own global objects, out of reach for the page's scripts. */
export const BRIDGE_WORLD = 'kelvo-bridge';

export const BRIDGE_GLOBALS = {
  host: BRIDGE_HOST_GLOBAL,
  toProgram: 'kelvoToProgram',
  fromProgram: 'kelvoFromProgram',
  takeParcel: 'kelvoTakeParcel',
} as const satisfies BridgeGlobals;

/** What every new document of a page runs before its own scripts, in this order. */
export interface PageScripts {
  /** Runs in the page's own world. */
  readonly pageWorld: string;
  /** Runs in `BRIDGE_WORLD`. */
  readonly bridgeWorld: string;
}

export function pageScripts(facts: HostFacts, bridgeScript: string): PageScripts {
  // Names of the events that link the two worlds. A script of the page that is called back can read
  // the first one off its event; the second, which leads to the bridge, it can't know.
  const page = randomUUID();
  const bridge = randomUUID();
  return {
    pageWorld: callAsText(
      setUpPageWorld,
      createWorldLink,
      { own: page, other: bridge },
      guardCapture,
      routeNewWindows,
    ),
    bridgeWorld: `${callAsText(
      setUpBridgeWorld,
      createWorldLink,
      { own: bridge, other: page },
      createWireCodec,
      facts,
      BRIDGE_GLOBALS,
    )}
if (window === top) (() => {
${bridgeScript}
})();`,
  };
}

/** Has every document of the page run them first; without any, only its links are guarded. */
export function installScripts(session: ProtocolSession, scripts: PageScripts | undefined): void {
  const addScript = (source: string, worldName?: string) =>
    session.post('Page.addScriptToEvaluateOnNewDocument', {
      source,
      ...(worldName !== undefined && { worldName }),
    });
  addScript(LINK_GUARD, BRIDGE_WORLD);
  if (!scripts) return;
  session.post('Runtime.addBinding', {
    name: BRIDGE_GLOBALS.toProgram,
    executionContextName: BRIDGE_WORLD,
  });
  addScript(scripts.pageWorld);
  addScript(scripts.bridgeWorld, BRIDGE_WORLD);
}

/**
 * Runs in every page. By itself, the browser hands a mail link or another program's to the system,
 * and shows what a page has made up without asking anybody.
 */
const LINK_GUARD = callAsText(() => {
  if (window !== top) return;
  navigation.addEventListener('navigate', (event) => {
    const { protocol } = new URL(event.destination.url);
    if (!['http:', 'https:', 'file:'].includes(protocol)) event.preventDefault();
  });
});

/** A call with the text of every function in it; anything else travels as JSON. */
function callAsText<Args extends unknown[]>(call: (...args: Args) => void, ...args: Args): string {
  const texts = args.map((arg) => (typeof arg === 'function' ? String(arg) : JSON.stringify(arg)));
  // Strict, or a page could get at these functions from whatever they call of its own. Some
  // development runners wrap inner functions in a helper that names them.
  return `(() => { 'use strict'; const __name = (named) => named; (${String(call)})(${texts.join(', ')}); })();`;
}
