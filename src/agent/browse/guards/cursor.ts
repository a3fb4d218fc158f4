import type { BrowserDriver, ImageType } from '../driver/browserDriver.ts';

type Step = 'move' | 'pulse' | 'hide' | 'show';

/** Moves the marker that shows where the agent is. Errors are ignored, since nothing depends on it. */
export const cursor = (driver: BrowserDriver, step: Step, { x = 0, y = 0 } = {}): Promise<void> =>
  driver.evaluate(cursorInPage, { step, x, y }).catch(() => undefined);

/** Returns a screenshot of the page without the marker. */
export async function takeScreenshot(driver: BrowserDriver, type: ImageType): Promise<Buffer> {
  await cursor(driver, 'hide');
  const image = await driver.screenshot(type);
  await cursor(driver, 'show');
  return image;
}

/**
 * Moves the marker by which a watching engineer follows the agent, whose input doesn't move the
 * system's own pointer. Runs in the page and can use nothing from outside.
 */
function cursorInPage({ step, x, y }: { step: Step; x: number; y: number }): void {
  const ID = '__kelvo_cursor';
  const RADIUS = 11;
  let marker = document.getElementById(ID);
  if (!marker) {
    if (step !== 'move') return;
    marker = document.createElement('div');
    marker.id = ID;
    marker.style.cssText = `
      all: initial; position: fixed; left: 0; top: 0; width: ${2 * RADIUS}px; height: ${2 * RADIUS}px;
      box-sizing: border-box; border: 2px solid #7c3aed; border-radius: 50%; background: #7c3aed59;
      z-index: 2147483647; pointer-events: none;
      transition: left 0.35s, top 0.35s, transform 0.15s`;
    document.documentElement.append(marker);
  }
  const { style } = marker;
  if (step === 'move') {
    style.left = `${x - RADIUS}px`;
    style.top = `${y - RADIUS}px`;
    style.visibility = 'visible';
  } else if (step === 'pulse') {
    style.transform = 'scale(1.8)';
    setTimeout(() => (style.transform = ''), 180);
  } else style.visibility = step === 'hide' ? 'hidden' : 'visible';
}
