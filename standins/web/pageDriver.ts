/*
 * Starts a headless Chromium with a temporary profile, speaks the debugging protocol with it over
 * two pipes, and returns one page in which callers evaluate expressions. The caller's script is
 * registered before the navigation, and the page is handed over once it has loaded. From then on
 * the caller owns the browser and must call `close`, which ends the process and removes the
 * profile. If a step after the start fails, the same `close` runs here before the error is passed
 * on.
 */
import { spawn } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';

import { connectProtocol, type ProtocolSession } from '../../src/shell/chromium/protocol.ts';

export interface DrivenPage {
  readonly session: ProtocolSession;
  /** The expression's value; a promise is awaited. */
  evaluate<Value>(expression: string): Promise<Value>;
  close(): Promise<void>;
}

/** Opens the page in a headless Chromium of its own. The script runs before any of the page's. */
export async function openDrivenPage(url: string, script: string): Promise<DrivenPage> {
  const profile = await mkdtemp(join(tmpdir(), 'kelvo-page-'));
  const browser = spawn(
    'chromium',
    [
      '--headless',
      '--remote-debugging-pipe',
      `--user-data-dir=${profile}`,
      '--no-first-run',
      '--autoplay-policy=no-user-gesture-required',
      '--use-fake-device-for-media-stream',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      'about:blank',
    ],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
  );
  // Listens from the start: the event comes once, and a `close` called after the browser had died
  // would otherwise wait for good.
  const ended = new Promise((resolve) => browser.once('close', resolve));
  const close = async (): Promise<void> => {
    browser.kill();
    // A browser that still runs could write to its profile during the removal.
    await ended;
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  };

  try {
    const session = await new Promise<ProtocolSession>((resolve, reject) => {
      // A program that can't be started is reported by this event, not by an exception from
      // `spawn`.
      browser.once('error', reject);
      const [, , , toBrowser, fromBrowser] = browser.stdio;
      const protocol = connectProtocol(toBrowser as Writable, fromBrowser as Readable, (event) => {
        if (event.method !== 'Target.attachedToTarget') return;
        resolve(protocol.session(event.params.sessionId, () => undefined));
      });
      protocol.post('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      });
    });
    session.post('Page.enable', {});
    const scriptAdded = session.send('Page.addScriptToEvaluateOnNewDocument', { source: script });
    session.post('Runtime.runIfWaitingForDebugger', {});
    // The page's process keeps the script, the browser's own navigates: one could outrun the other.
    await scriptAdded;
    await session.send('Page.navigate', { url });
    const evaluate = async <Value>(expression: string): Promise<Value> => {
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
        expression,
        awaitPromise: true,
        returnByValue: true,
        userGesture: true,
      });
      // An exception in the page still counts as a successful protocol call, so it has to be
      // turned into a rejection here.
      if (exceptionDetails) {
        throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      }
      return result.value as Value;
    };
    await evaluate(
      `document.readyState === 'complete' || new Promise((load) => addEventListener('load', load))`,
    );
    return { session, evaluate, close };
  } catch (error) {
    await close();
    throw error;
  }
}
