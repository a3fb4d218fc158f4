/*
 * Asks whether a run may use a site, and turns whatever happens to the question into one decision.
 * An answer from the page, the closing of the window and the timeout all end in `settle`, which
 * removes the timer and both listeners. `dropQuestion` doesn't settle anything itself: it removes
 * the window, and the resulting `onRemoved` event gives 'deny'.
 */
import type { SiteDecision } from '../../../src/agent/browse/extension/extensionRun.ts';
import { textField } from '../../../src/shared/input.ts';
import { chrome } from './chrome.ts';

const PATIENCE_MS = 30_000;

let openWindow: number | undefined;

/** Closes the question once its run is over. */
export function dropQuestion(): void {
  if (openWindow !== undefined) void chrome.windows.remove(openWindow).catch(() => undefined);
}

/** Asks the engineer in a small window. Closing it, or not answering, means no. */
export async function askForSite(host: string): Promise<SiteDecision> {
  const url = `consent.html?${new URLSearchParams({ host }).toString()}`;
  const options = { url, type: 'popup', width: 420, height: 190, focused: true } as const;
  const { id } = await chrome.windows.create(options);
  openWindow = id;
  const decision = await new Promise<SiteDecision>((resolve) => {
    const onAnswer = (message: unknown): void => {
      if (textField(message, 'host') !== host) return;
      const answer = textField(message, 'decision');
      // Anything but the two known approvals counts as a refusal, including a missing decision.
      settle(answer === 'once' || answer === 'always' ? answer : 'deny');
    };
    const onClosed = (windowId: number): void => {
      if (windowId === id) settle('deny');
    };
    const timer = setTimeout(() => settle('deny'), PATIENCE_MS);
    const settle = (answer: SiteDecision): void => {
      clearTimeout(timer);
      chrome.runtime.onMessage.removeListener(onAnswer);
      chrome.windows.onRemoved.removeListener(onClosed);
      resolve(answer);
    };
    chrome.runtime.onMessage.addListener(onAnswer);
    chrome.windows.onRemoved.addListener(onClosed);
  });
  openWindow = undefined;
  // The window is already gone if closing it was the answer, so a rejection here is expected.
  await chrome.windows.remove(id).catch(() => undefined);
  return decision;
}
