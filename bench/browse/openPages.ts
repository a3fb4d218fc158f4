/*
 * Supplies pages to ask questions on, from a new browser with the extension or from one that is
 * already running, behind the same interface. An opener is created once, and each call of its
 * `open` gives a page that has gone to the set's start address, with a driver to control it. Pages
 * are closed one by one, and the opener after them.
 */
import type { BrowserDriver } from '../../src/agent/browse/driver/browserDriver.ts';
import { cdpDriver } from '../../src/agent/browse/driver/cdpDriver.ts';
import { openExtensionRun } from '../../src/agent/browse/extension/extensionRun.ts';
import { BROWSE_VIEWPORT } from '../../src/agent/browse/loop/browseRun.ts';
import { errorText } from '../../src/shared/errors.ts';
import { isHeadless } from '../../src/shell/isHeadless.ts';
import { startDashboard } from '../../standins/browser/dashboard.ts';
import { launchExtensionHarness } from '../../standins/browser/extensionHarness.ts';
import type { QuestionSet } from './questionSets.ts';
import { connectRunningBrowser } from './runningBrowser.ts';

/** A page for questions, and a function to close it. */
interface OpenPage {
  readonly driver: BrowserDriver;
  /**
   * The running browser's pages don't have this, so callers must check for it.
   */
  readonly takeBlockedUrl?: () => string | undefined;
  close(): Promise<unknown>;
}

export interface PageOpener {
  open(set: QuestionSet): Promise<OpenPage>;
  close(): Promise<void>;
}

const SIGN_IN_MS = 6_000;
/** The page with the toolbar above it, so that people who watch see what the model sees. */
const WINDOW = { left: 0, top: 25, width: 1440, height: 990 };

/** Opens a separate browser with the extension. */
export async function openOwnBrowser(): Promise<PageOpener> {
  const dashboard = await startDashboard();
  const { bridge, close } = await launchExtensionHarness({
    isHeadless: isHeadless(process.env),
    switches: dashboard.switches,
  });
  return {
    async open({ startUrl, allowedHosts, signInUrl }) {
      // Asked for again with each page, because an address can't be used twice. Sets without a
      // sign-in go straight to the start address.
      const firstUrl = (await signInUrl?.()) ?? startUrl;
      const size = BROWSE_VIEWPORT;
      const run = await openExtensionRun(bridge, { startUrl: firstUrl, allowedHosts, ...size });
      await run.driver.wait(SIGN_IN_MS);
      // The wait above gives the sign-in time to finish, since leaving its page too early could
      // interrupt it.
      if (firstUrl !== startUrl) await run.driver.goto(startUrl);
      return run;
    },
    async close() {
      await Promise.all([close(), dashboard.close()]);
    },
  };
}

/** Uses the browser in which the developer is signed in, and leaves it running. */
export async function openRunningBrowser(endpoint: string): Promise<PageOpener> {
  const { protocol, disconnect } = await connectRunningBrowser(endpoint);
  return {
    async open({ startUrl }) {
      // Starts empty, so that the size is set before the real page loads and lays itself out.
      const { targetId } = await protocol.send('Target.createTarget', { url: 'about:blank' });
      // With `flatten`, the tab's messages travel over the same connection, marked with the
      // session's id.
      const attached = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
      const { send } = protocol.session(attached.sessionId, () => undefined);
      const size = { ...BROWSE_VIEWPORT, deviceScaleFactor: 1, mobile: false };
      await send('Emulation.setDeviceMetricsOverride', size);
      // The window's size matters only to people who watch. The page's own size is already set
      // above, so a failure here is logged and the page still opens.
      try {
        const { windowId } = await protocol.send('Browser.getWindowForTarget', { targetId });
        // A maximised window must be restored before it can be moved.
        await protocol.send('Browser.setWindowBounds', {
          windowId,
          bounds: { windowState: 'normal' },
        });
        await protocol.send('Browser.setWindowBounds', { windowId, bounds: WINDOW });
      } catch (error) {
        console.log(`[cu] window resize skipped: ${errorText(error)}`);
      }
      await protocol.send('Target.activateTarget', { targetId });
      const driver = cdpDriver(send, { navTimeoutMs: 60_000 });
      await driver.goto(startUrl);
      // Closes only the tab that was created here, and none of the developer's own.
      return { driver, close: () => protocol.send('Target.closeTarget', { targetId }) };
    },
    close: async () => disconnect(),
  };
}
