/*
 * Opens the address in a page of the given browser, measures the centre of each element there and
 * returns it under its selector's name.
 */
import { cdpDriver } from '../../src/agent/browse/driver/cdpDriver.ts';
import { BROWSE_VIEWPORT } from '../../src/agent/browse/loop/browseRun.ts';
import type { StandinBrowser } from './browser.ts';

/** Returns where the elements of a page are, on the grid that models use to point. */
export async function locate<Name extends string>(
  browser: StandinBrowser,
  url: string,
  selectors: Readonly<Record<Name, string>>,
): Promise<Record<Name, { x: number; y: number }>> {
  const page = cdpDriver(await browser.openPage(BROWSE_VIEWPORT));
  await page.goto(url);
  const boxes = await page.evaluate(
    (selectorsByName) =>
      Object.entries<string>(selectorsByName).map(([name, selector]) => {
        // A selector without a match throws here.
        const box = document.querySelector(selector)!.getBoundingClientRect();
        // In a window 1200 wide, a box at 300 with a width of 120 has its centre at 360, so 0.3,
        // which becomes 300.
        const x = (box.x + box.width / 2) / innerWidth;
        const y = (box.y + box.height / 2) / innerHeight;
        return [name, { x: Math.round(x * 1000), y: Math.round(y * 1000) }];
      }),
    selectors,
  );
  return Object.fromEntries(boxes) as Record<Name, { x: number; y: number }>;
}
