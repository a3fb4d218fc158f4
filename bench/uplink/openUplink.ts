/*
 * Puts together an uplink over a given folder for the first sample account, which is told its user
 * before the consent store and the uplink are built on it.
 */
import { join } from 'node:path';

import {
  startTelemetryUplink,
  type TelemetryUplink,
} from '../../src/agent/uplink/startTelemetryUplink.ts';
import {
  createAccountStamps,
  createStreamCConsentStore,
} from '../../src/core/telemetry/consentStore.ts';
import { createSignedInAccount } from '../../src/data/account/signedInAccount.ts';
import { SAMPLE_ACCOUNTS } from '../../standins/backEnd/accounts.ts';

export const userId = SAMPLE_ACCOUNTS[0]?.id ?? '';

/** As the program starts it, with a signed-in user who allows questions to be read. */
export function openUplink(
  folder: string,
  webAppUrl: string,
  fetchFn: typeof fetch = fetch,
): TelemetryUplink {
  // The account and the uplink get the same fetch, so that a substitute passed by the caller
  // serves both.
  const account = createSignedInAccount({
    webAppUrl,
    initialToken: SAMPLE_ACCOUNTS[0]?.token,
    fetchFn,
  });
  account.userNamed(userId);
  const consent = createStreamCConsentStore({ account });
  const uplink = startTelemetryUplink({
    userDataDir: folder,
    webAppUrl,
    account,
    appVersion: '1.0.0',
    consent,
    refreshConsent: createAccountStamps(consent).refresh,
    interactionsFolder: join(folder, 'interactions'),
    fetchFn,
  });
  // Callers can rely on getting an uplink, and no benchmark measures one that does nothing.
  if (!uplink) throw new Error('The uplink is switched off');
  return uplink;
}
