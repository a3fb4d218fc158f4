import { errorText } from '../../../shared/errors.ts';
import type { BrowserDriver } from '../driver/browserDriver.ts';
import { takeScreenshot } from '../guards/cursor.ts';
import { unlessAborted } from './unlessAborted.ts';

/** What the run sees of its page. */
export interface PageView {
  url(): Promise<string>;
  screenshot(): Promise<Buffer>;
}

/** While a tab changes to another process for a new site, the browser reports one of these errors. */
const PAGE_IS_SWAPPED =
  /Not attached to an active page|Execution context was destroyed|Cannot find context with specified id|Inspected target navigated or closed/;
const RETRIES = 4;
const RETRY_MS = 500;

export function createPageView(
  driver: BrowserDriver,
  signal: AbortSignal,
  sleep: (ms: number) => Promise<unknown>,
): PageView {
  const retryWhileSwapped = async <Result>(look: () => Promise<Result>): Promise<Result> => {
    for (let retries = 0; ; retries += 1) {
      try {
        return await unlessAborted(signal, look);
      } catch (error) {
        if (retries === RETRIES || !PAGE_IS_SWAPPED.test(errorText(error))) throw error;
        await sleep(RETRY_MS);
      }
    }
  };
  return {
    url: () => retryWhileSwapped(driver.url),
    screenshot: () => retryWhileSwapped(() => takeScreenshot(driver, 'png')),
  };
}
