import { cutText } from '../../../shared/text.ts';
import type { BrowserDriver } from '../driver/browserDriver.ts';

const BROWSE_PAGE_TEXT_CAP = 6_000;

interface PageText {
  readonly text: string;
  readonly cutChars: number;
}

/** Returns the text of a web page without its blank lines, or undefined if it has none. */
export async function readPageText(driver: BrowserDriver): Promise<PageText | undefined> {
  if (!/^https?:/i.test(await driver.url())) return undefined;
  const visible = await driver.evaluate(() => document.body?.innerText ?? '', null);
  const lines = visible.split('\n').map((line) => line.replace(/\s+/g, ' ').trim());
  const whole = lines.filter(Boolean).join('\n');
  const text = cutText(whole, BROWSE_PAGE_TEXT_CAP);
  return text === '' ? undefined : { text, cutChars: whole.length - text.length };
}
