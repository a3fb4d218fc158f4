import type { BrowserDriver } from '../driver/browserDriver.ts';
import { besideInPage } from './besideInPage.ts';
import { combine } from './combine.ts';
import { contextInPage } from './contextInPage.ts';
import { heldInPage } from './heldInPage.ts';
import { languagesOf } from './languages.ts';
import { lookAtFocusInPage } from './lookAtFocusInPage.ts';
import { lookAtPointInPage, type Point } from './lookAtPointInPage.ts';
import type { ElementAtPoint, FocusedElementInfo, PageWords } from './pageFacts.ts';
import { readInPage } from './readInPage.ts';
import { watchInPage } from './watchInPage.ts';

const around = [contextInPage, besideInPage, heldInPage, watchInPage] as const;
const pointInPage = combine(readInPage, lookAtPointInPage, ...around);
const focusInPage = combine(readInPage, lookAtFocusInPage, ...around);
const tagInPage = combine(readInPage, lookAtPointInPage);

/**
 * No control says that much. While a text is judged, the whole program waits, so an element with more is
 * treated like a frame that can't be inspected.
 */
const MAX_CHARS = 20_000;
const UNREADABLE = { desc: 'IFRAME', tag: 'IFRAME', isHidden: true } as const;
const ifReadable = <Facts extends object>({
  text = '',
  lang,
  ...facts
}: Facts & Partial<PageWords>) =>
  JSON.stringify(facts).length > MAX_CHARS
    ? UNREADABLE
    : { ...facts, languages: languagesOf(text, lang) };

/** Returns what a click there would reach. Until the watch ends, input can reach nothing else. */
export async function watchPoint(driver: BrowserDriver, point: Point): Promise<ElementAtPoint> {
  const args = [undefined, point, 'press', undefined, undefined, 'start'] as const;
  const [, element, context, beside, held] = await driver.evaluate(pointInPage, args);
  return ifReadable({ ...element, ...context, ...beside, held });
}

/**
 * Returns what the next key would reach, if anything. Until the watch ends, input can reach nothing
 * else.
 */
export async function watchFocus(driver: BrowserDriver): Promise<FocusedElementInfo | null> {
  const args = [undefined, undefined, 'enter', undefined, undefined, 'start'] as const;
  const [, element, context, beside, held] = await driver.evaluate(focusInPage, args);
  return element && ifReadable({ ...element, ...context, ...beside, held });
}

/** Returns what the input would have reached instead since the watch began, or null. */
export const askWatch = (driver: BrowserDriver): Promise<string | null> =>
  driver.evaluate(watchInPage, 'ask');

export const endWatch = (driver: BrowserDriver): Promise<string | null> =>
  // If the input has opened another page, there is nothing left to ask.
  driver.evaluate(watchInPage, 'end').catch(() => null);

export async function tagAt(driver: BrowserDriver, point: Point): Promise<string> {
  const [, { tag }] = await driver.evaluate(tagInPage, [undefined, point]);
  return tag;
}
