import type { BrowserDriver, ImageType } from '../driver/browserDriver.ts';
import { cursorInPage, type CursorStep } from './cursorInPage.ts';

/** Moves the marker that shows where the agent is. Errors are ignored, since nothing depends on it. */
export async function cursor(
  driver: BrowserDriver,
  step: CursorStep['step'],
  at: { readonly x?: number; readonly y?: number } = {},
): Promise<void> {
  await driver.evaluate(cursorInPage, { step, ...at }).catch(() => undefined);
}

/** Returns a screenshot of the page without the marker. */
export async function takeScreenshot(driver: BrowserDriver, type: ImageType): Promise<Buffer> {
  await cursor(driver, 'hide');
  const image = await driver.screenshot(type);
  await cursor(driver, 'show');
  return image;
}
