/*
 * Listens for rings meant for the current user and passes them on to `onDoorbell`, connecting when
 * the account reports a user and again when the computer wakes up.
 */
import { createRtdbDoorbell } from '../../agent/mobile/doorbell/doorbell.ts';
import { createFirebaseRtdbConnector } from '../../agent/mobile/doorbell/firebaseConnector.ts';
import { resolveFirebaseWebApiKey } from '../../agent/mobile/doorbell/webApiKey.ts';
import type { RelayClient } from '../../agent/mobile/relay/relayClient.ts';
import type { AppParts } from '../appParts.ts';

/**
 * Wakes everything that waits for the phone. Without it, the polls still find everything, but up to
 * five minutes late.
 */
export function startDoorbell(
  { shell, account, telemetry, stops }: AppParts,
  { relay, onDoorbell }: { readonly relay: RelayClient; readonly onDoorbell: () => void },
): void {
  const apiKey = resolveFirebaseWebApiKey(process.env);
  // A build without a key is a normal case. It leaves before anything is subscribed, so there is
  // nothing to stop later.
  if (!apiKey) {
    console.log('[KELVO Desktop] No mobile RTDB doorbell: this build has no web API key');
    return;
  }
  const connector = createFirebaseRtdbConnector();
  const doorbell = createRtdbDoorbell({ relay, account, apiKey, connector, onDoorbell, telemetry });
  account.onCurrent(() => void doorbell.connectNow());
  // A connection can look open after sleep though the other end has dropped it, so a new one is
  // forced.
  shell.onResume(() => void doorbell.forceReconnect());
  stops.set('doorbell', doorbell.stop);
  console.log('[KELVO Desktop] Mobile RTDB doorbell registered');
}
