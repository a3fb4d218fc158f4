import type { BrowserDriver } from '../driver/browserDriver.ts';
import { languagesOf } from './languages.ts';
import { type Look, lookInPage, type Point } from './lookInPage.ts';
import { watchInPage } from './watchInPage.ts';

/** Does both in one call, since each takes time. Like them, it is sent as text. */
const lookAndWatch = (point: Point | null): Look | null => {
  const seen = lookInPage(point);
  watchInPage('start');
  return seen;
};
lookAndWatch.toString = () =>
  `(point) => { const seen = (${String(lookInPage)})(point); (${String(watchInPage)})('start'); return seen; }`;

/**
 * No control says that much. While a text is judged, the whole program waits, so an element with more is
 * treated like a frame that can't be inspected.
 */
const MAX_CHARS = 20_000;
const UNREADABLE: Look = { desc: 'IFRAME', tag: 'IFRAME', isHidden: true, text: '', lang: '' };

/**
 * Returns what a click at that point would reach, or without a point what the next key would reach, if
 * anything. Until the watch ends, input can reach nothing else.
 */
export async function startWatch(driver: BrowserDriver, point: Point | null): Promise<Look | null> {
  const seen = await driver.evaluate(lookAndWatch, point);
  if (!seen) return null;
  const { text, lang, ...facts } = seen;
  return JSON.stringify(facts).length > MAX_CHARS
    ? UNREADABLE
    : { ...seen, languages: languagesOf(text, lang) };
}

/** Returns what the input would have reached instead since the watch began, or null. */
export const askWatch = (driver: BrowserDriver): Promise<string | null> =>
  driver.evaluate(watchInPage, 'ask');

export const endWatch = (driver: BrowserDriver): Promise<string | null> =>
  // If the input has opened another page, there is nothing left to ask.
  driver.evaluate(watchInPage, 'end').catch(() => null);
