/*
 * Registers the channels that pair a phone, which show a QR code in a window of its own. Unlike
 * other steps it requires a key store, so the caller must have one.
 */
import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import type { ProviderSettings } from '../../data/secureStore/providerSettings.ts';
import { registerMobilePairingIpc } from '../../window/pairingChannels.ts';
import { renderPairingQrSvg } from '../../window/pairingQrPage.ts';
import { createPairingQrWindowController } from '../../window/pairingQrWindow.ts';
import type { AppParts } from '../appParts.ts';

export function startPairing(
  { shell, router, runtime, mainWindow, late }: AppParts,
  { keyStore, providerSettings }: { keyStore: SecureKeyStore; providerSettings: ProviderSettings },
): void {
  registerMobilePairingIpc(router, process.env, providerSettings, keyStore, {
    relayUrl: runtime.relayUrl,
    renderQrSvg: renderPairingQrSvg,
    // Looked up each time the code is shown, because the phone step sets `late.onPairing` and may
    // do so later, or not at all.
    onShown: () => late.onPairing?.(),
    presenter: createPairingQrWindowController(
      (options) => shell.createWindow(options),
      mainWindow.current,
    ),
  });
}
