import { startTelemetryUplink } from '../../agent/uplink/startTelemetryUplink.ts';
import {
  createAccountStamps,
  createStreamCConsentStore,
} from '../../core/telemetry/consentStore.ts';
import {
  emitAppSession,
  emitAppSessionOnceStamped,
  hasAnyProviderKey,
} from '../../core/telemetry/launchHeartbeat.ts';
import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import type { AppParts } from '../appParts.ts';
import { guarded } from '../guardedStep.ts';

/** Starts the account's telemetry stamps, the event for this launch, and the upload to the back end. */
export async function startTelemetry(
  { shell, runtime, account, telemetry, userDataFolder }: AppParts,
  keyStore: SecureKeyStore | undefined,
): Promise<void> {
  const consent = createStreamCConsentStore({ account });
  const stamps = createAccountStamps(consent);
  await guarded('Failed to send the launch heartbeat', () =>
    emitAppSessionOnceStamped({
      emit: () => emitAppSession(telemetry, hasAnyProviderKey(keyStore)),
      refreshStamps: stamps.refresh,
      onTokenArrival: account.onToken,
    }),
  );
  await guarded('Failed to start the telemetry uplink', () => {
    const uplink = startTelemetryUplink({
      userDataDir: userDataFolder,
      webAppUrl: runtime.webAppUrl,
      account,
      appVersion: shell.app.getVersion(),
      consent,
      refreshConsent: stamps.refresh,
    });
    if (!uplink) return;
    shell.app.on('will-quit', uplink.stop);
    console.log('[KELVO Desktop] Telemetry uplink started');
  });
}
