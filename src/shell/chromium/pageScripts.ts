import { randomUUID } from 'node:crypto';

import { BRIDGE_HOST_GLOBAL } from '../findBridgeHost.ts';
import { type BridgeGlobals, type HostFacts, setUpBridgeWorld } from './bridgeWorld.ts';
import { guardCapture, routeNewWindows, setUpPageWorld } from './pageWorld.ts';
import type { ProtocolSession } from './protocol.ts';
import { createWireCodec } from './wireCodec.ts';
import { createWorldLink } from './worldLink.ts';

/**
 * The world of the bridge script. It has separate global objects, which the page's scripts can't reach.
 */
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
  // The names of the events that connect the two worlds. When a script of the page is called back, it
  // can read the first one from its event. It can't know the second, which leads to the bridge.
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

/** Makes every document of the page run these first. If there are none, only its links are guarded. */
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
 * Runs in every page. Otherwise the browser would pass links for mail or other programs to the system,
 * and show content that a page has made up, without asking anybody.
 */
const LINK_GUARD = callAsText(() => {
  if (window !== top) return;
  navigation.addEventListener('navigate', (event) => {
    const { protocol } = new URL(event.destination.url);
    if (!['http:', 'https:', 'file:'].includes(protocol)) event.preventDefault();
  });
});

/** Returns a call with the source code of every function in it. Anything else is passed as JSON. */
function callAsText<Args extends unknown[]>(call: (...args: Args) => void, ...args: Args): string {
  const texts = args.map((arg) => (typeof arg === 'function' ? String(arg) : JSON.stringify(arg)));
  // In strict mode, because otherwise a page could reach these functions from any of its own functions
  // that they call. Some development runners wrap inner functions in a helper that names them.
  return `(() => { 'use strict'; const __name = (named) => named; (${String(call)})(${texts.join(', ')}); })();`;
}
