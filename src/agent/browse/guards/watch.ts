import type { BrowserDriver } from '../driver/browserDriver.ts';
import { combine } from './combine.ts';
import { languagesOf } from './languages.ts';
import { type Look, lookInPage, type Point } from './lookInPage.ts';
import type { ElementAtPoint, FocusedElementInfo } from './pageFacts.ts';
import { watchInPage } from './watchInPage.ts';

const lookAndWatch = combine(lookInPage, watchInPage);

/**
 * No control says that much. While a text is judged, the whole program waits, so an element with more is
 * treated like a frame that can't be inspected.
 */
const MAX_CHARS = 20_000;
const UNREADABLE: Look = { desc: 'IFRAME', tag: 'IFRAME', isHidden: true, text: '', lang: '' };

async function look(driver: BrowserDriver, point: Point | null): Promise<Look | null> {
  const [seen] = await driver.evaluate(lookAndWatch, [point, 'start'] as const);
  if (!seen) return null;
  const { text, lang, ...facts } = seen;
  return JSON.stringify(facts).length > MAX_CHARS
    ? UNREADABLE
    : { ...seen, languages: languagesOf(text, lang) };
}

/** Returns what a click there would reach. Until the watch ends, input can reach nothing else. */
export const watchPoint = (driver: BrowserDriver, point: Point): Promise<ElementAtPoint> =>
  look(driver, point).then((seen) => seen!);

/**
 * Returns what the next key would reach, if anything. Until the watch ends, input can reach nothing
 * else.
 */
export const watchFocus = (driver: BrowserDriver): Promise<FocusedElementInfo | null> =>
  look(driver, null);

/** Returns what the input would have reached instead since the watch began, or null. */
export const askWatch = (driver: BrowserDriver): Promise<string | null> =>
  driver.evaluate(watchInPage, 'ask');

export const endWatch = (driver: BrowserDriver): Promise<string | null> =>
  // If the input has opened another page, there is nothing left to ask.
  driver.evaluate(watchInPage, 'end').catch(() => null);

export const tagAt = (driver: BrowserDriver, point: Point): Promise<string> =>
  driver.evaluate(lookInPage, point).then((seen) => seen?.tag ?? '');
