/*
 * Connects the settings page's messages to the browse settings store and the extension's state.
 * Input arrives untyped, so each handler that takes some checks it before calling the store.
 * Handlers answer with the store's returned values, not with the input.
 */
import type { MessageRouter } from '../../bridge/router.ts';
import { errorText } from '../../shared/errors.ts';
import { asRecord, textField } from '../../shared/input.ts';
import {
  BROWSE_WRITE_AVAILABLE,
  type BrowseSettingsStore,
  isBrowseMode,
} from './browseSettings.ts';
import { KELVO_EXTENSION_IDS } from './host/installNativeHost.ts';

/**
 * The address is fixed here, so the channel that opens it takes nothing from its caller.
 */
const EXTENSION_STORE_URL = `https://chromewebstore.google.com/detail/${KELVO_EXTENSION_IDS[1]}`;

/** No channel can add a site: only the engineer's answer during a run does. */
export function registerBrowseSettingsIpc(
  router: MessageRouter,
  options: {
    readonly settings: BrowseSettingsStore;
    /**
     * This is a function because the connection can change between two requests.
     */
    readonly extensionConnected: () => boolean;
    /** Opens the address in the browser that supports the extension. Returns false if that fails. */
    readonly openInChrome: (url: string) => Promise<boolean>;
  },
): void {
  const { settings, extensionConnected, openInChrome } = options;
  router.handle('browse-settings:get', () => ({
    ...settings.get(),
    extensionConnected: extensionConnected(),
    writeAvailable: BROWSE_WRITE_AVAILABLE,
  }));
  router.handle('browse-settings:set-mode', async (_event, input) => {
    const { mode } = asRecord(input);
    if (!isBrowseMode(mode)) return { ok: false, error: 'mode must be off, read or write' };
    try {
      return { ok: true, mode: (await settings.setMode(mode)).mode };
    } catch (error) {
      // "write" passes the check above, but the store throws for it while writing is unavailable.
      // That error and a failed save both become an answer here.
      return { ok: false, error: errorText(error) };
    }
  });
  router.handle('browse-settings:remove-host', async (_event, input) => {
    const host = textField(input, 'host');
    if (host === undefined) return { ok: false, error: 'host must be a string' };
    // A host that isn't in the list also gives `ok: true`, with the remaining hosts unchanged.
    const { allowedHosts } = await settings.removeAllowedHost(host);
    return { ok: true, allowedHosts };
  });
  router.handle('browse-settings:open-extension-install', async () =>
    (await openInChrome(EXTENSION_STORE_URL))
      ? { ok: true }
      : { ok: false, error: 'chrome-not-installed' },
  );
}
