import { setTimeout as sleep } from 'node:timers/promises';

import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

import type { BrowserDriver } from './browserDriver.ts';
import { GUARD_WORLD } from './guardWorld.ts';
import { keyEventsOf } from './keys.ts';

/** All the commands that the driver ever sends. The extension relays no others. */
export type DriverCommand =
  | 'Page.getFrameTree'
  | 'Page.createIsolatedWorld'
  | 'Runtime.evaluate'
  | 'Input.dispatchMouseEvent'
  | 'Input.dispatchKeyEvent'
  | 'Page.navigate'
  | 'Page.getNavigationHistory'
  | 'Page.navigateToHistoryEntry'
  | 'Page.captureScreenshot';

type Commands = ProtocolMapping.Commands;

/** Sends one command to the page. */
export type SendCommand = <Name extends DriverCommand>(
  name: Name,
  ...params: Commands[Name]['paramsType']
) => Promise<Commands[Name]['returnType']>;

const POLL_MS = 250;
const NAVIGATION_TIMEOUT_MS = 30_000;
const KEY_PAUSE_MS = 20;
const JPEG_QUALITY = 70;

/** Drives a page with single commands of the DevTools protocol. Keeps no state of any document. */
export function cdpDriver(
  send: SendCommand,
  { pollMs = POLL_MS, navTimeoutMs = NAVIGATION_TIMEOUT_MS } = {},
): BrowserDriver {
  /** The id of the page's top frame, which is different in another tab. */
  let frameId: string | undefined;
  const createWorld = async (isRetry = false): Promise<number> => {
    const known = frameId;
    frameId ??= (await send('Page.getFrameTree')).frameTree.frame.id;
    const world = { frameId, worldName: GUARD_WORLD };
    try {
      return (await send('Page.createIsolatedWorld', world)).executionContextId;
    } catch (error) {
      frameId = undefined;
      if (isRetry || known === undefined) throw error;
      return await createWorld(true);
    }
  };
  const evaluate: BrowserDriver['evaluate'] = async (inPage, argument) => {
    // A new world always belongs to the current document.
    const contextId = await createWorld();
    return await runExpression(send, callExpression(inPage, argument), contextId);
  };

  /** Starts a navigation and waits until its document can be read. */
  const navigate = async (start: () => Promise<unknown>): Promise<void> => {
    const limit = new AbortController();
    let isAnswered = false;
    const arrival = (async () => {
      // The browser doesn't answer until the site has.
      await start();
      isAnswered = true;
      while (!limit.signal.aborted) {
        const state = await evaluate(() => document.readyState, null).catch(() => 'loading');
        if (state !== 'loading') return;
        await sleep(pollMs);
      }
    })();
    const isLate = sleep(navTimeoutMs, true, { signal: limit.signal }).catch(() => false);
    const hasArrived = arrival.then(() => false);
    try {
      if (!(await Promise.race([hasArrived, isLate]))) return;
    } finally {
      limit.abort();
    }
    // While a page is still waiting for another site, it answers nothing, so it has to be opened again.
    if (!isAnswered) await stay().catch(() => undefined);
    throw new Error(`navigation timed out after ${navTimeoutMs}ms`);
  };
  const stay = async (): Promise<void> => {
    const { currentIndex, entries } = await send('Page.getNavigationHistory');
    const entry = entries[currentIndex];
    if (entry) await send('Page.navigateToHistoryEntry', { entryId: entry.id });
  };

  const step = async (by: 1 | -1): Promise<void> => {
    const { currentIndex, entries } = await send('Page.getNavigationHistory');
    const entry = entries[currentIndex + by];
    if (!entry) return;
    await navigate(() => send('Page.navigateToHistoryEntry', { entryId: entry.id }));
  };

  const press = async (chord: string): Promise<void> => {
    for (const event of keyEventsOf(chord)) await send('Input.dispatchKeyEvent', event);
  };

  return {
    evaluate,
    async click(x, y, count) {
      await send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y });
      for (let clickCount = 1; clickCount <= count; clickCount += 1) {
        for (const type of ['mousePressed', 'mouseReleased'] as const) {
          await send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount });
        }
      }
    },
    async move(x, y) {
      await send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y });
    },
    async wheel(x, y, deltaX, deltaY) {
      await send('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX, deltaY });
    },
    async type(text) {
      for (const character of text) {
        await press(character);
        await sleep(KEY_PAUSE_MS);
      }
    },
    press,
    goto: (url) =>
      navigate(async () => {
        const { errorText } = await send('Page.navigate', { url });
        if (errorText) throw new Error(`navigate failed: ${errorText}`);
      }),
    back: () => step(-1),
    forward: () => step(1),
    async screenshot(type) {
      const quality = type === 'jpeg' ? { quality: JPEG_QUALITY } : {};
      const { data } = await send('Page.captureScreenshot', { format: type, ...quality });
      return Buffer.from(data, 'base64');
    },
    async url() {
      const { currentIndex, entries } = await send('Page.getNavigationHistory');
      return entries[currentIndex]?.url ?? 'about:blank';
    },
    wait: (ms) => sleep(ms),
  };
}

/**
 * Returns the call as source text. Development builds wrap inner functions in a helper called `__name`,
 * which the page doesn't have.
 */
export function callExpression(inPage: unknown, argument: unknown): string {
  return `((__name) => (${String(inPage)})(${JSON.stringify(argument ?? null)}))((inner) => inner)`;
}

/** Returns the expression's value, evaluated in the given world, or by default in the page's own. */
export async function runExpression<Result>(
  send: SendCommand,
  expression: string,
  contextId?: number,
): Promise<Result> {
  const { result, exceptionDetails: failure } = await send('Runtime.evaluate', {
    expression,
    ...(contextId !== undefined && { contextId }),
    returnByValue: true,
    awaitPromise: true,
  });
  if (failure) {
    throw new Error(failure.exception?.description ?? (failure.text || 'evaluate failed'));
  }
  return result.value as Result;
}
