import type { MessageRouter } from '../bridge/router.ts';
import type { SecureKeyStore } from '../data/secureStore/keyStore.ts';
import type { ProviderSettings } from '../data/secureStore/providerSettings.ts';
import { DISK_FULL, isDiskFull } from '../shared/diskFull.ts';
import type { Env } from '../shared/env.ts';
import { getMobilePairingInfo, toPublicPairingInfo } from './pairingInfo.ts';
import { buildPairingQrPayload, parseShowQrInput } from './pairingPayload.ts';
import type { PairingQrWindowController } from './pairingQrWindow.ts';

interface PairingDisplay {
  /** Where the phone reaches the program. */
  readonly relayUrl: string;
  readonly renderQrSvg: (text: string) => Promise<string>;
  readonly presenter: Pick<PairingQrWindowController, 'show' | 'close'>;
  readonly onShown?: () => void;
}

/** Pairs a phone with a code on the screen. Neither the key nor the code ever reaches the page. */
export function registerMobilePairingIpc(
  router: MessageRouter,
  env: Env,
  providerSettings: ProviderSettings,
  keyStore: SecureKeyStore,
  { relayUrl, renderQrSvg, presenter, onShown }: PairingDisplay,
): void {
  router.handle('mobile-pairing:info', () =>
    toPublicPairingInfo(getMobilePairingInfo(env, providerSettings, keyStore)),
  );

  router.handle('mobile-pairing:show-qr', async (_event, input) => {
    const request = parseShowQrInput(input);
    if (!request.ok) return request;
    const info = getMobilePairingInfo(env, providerSettings, keyStore);
    if (!info.ok) return info;
    const { provider, key } = info;
    const { pairingCode, displayName } = request;
    try {
      const payload = buildPairingQrPayload({ relayUrl, pairingCode, key, provider, displayName });
      await presenter.show(await renderQrSvg(payload), provider);
    } catch (error) {
      // The error itself is neither returned nor logged, because a failed load quotes the page, and
      // with it the key.
      const reason = isDiskFull(error) ? DISK_FULL : 'Could not show the pairing QR code';
      return { ok: false, error: reason };
    }
    onShown?.();
    return { ok: true, provider };
  });

  router.handle('mobile-pairing:close-qr', () => {
    presenter.close();
    return { ok: true };
  });
}
