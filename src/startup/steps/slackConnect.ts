import { slackAuthTest } from '../../core/connectors/clients/slackAuthTest.ts';
import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import { registerSlackConnectIpc, warnNotCleared } from '../../window/slackConnect.ts';
import { captureSlackSession, clearSlackCaptureSession } from '../../window/slackSignIn.ts';
import type { AppParts } from '../appParts.ts';

/** Also registered without a key store, so that the page gets the reason why it can't connect. */
export function startSlackConnect(
  { shell, router, runtime, mainWindow }: AppParts,
  keyStore: SecureKeyStore | undefined,
): void {
  const getKeyStore = () => keyStore;
  if (runtime.isTestMode) {
    registerSlackConnectIpc(router, {
      getKeyStore,
      capture: async () => ({
        xoxc: 'xoxc-test-token',
        xoxd: 'xoxd-test-cookie',
        teamId: 'T0TEST',
        teamUrl: null,
      }),
      validate: async () => ({ ok: true, teamId: 'T0TEST', teamName: 'Test workspace' }),
      clearCaptureSession: async () => undefined,
    });
    return;
  }
  const clearCaptureSession = () => clearSlackCaptureSession(shell);
  // If the program was killed during a sign-in, its session is still there.
  const leftoversCleared = clearCaptureSession().catch(warnNotCleared);
  registerSlackConnectIpc(router, {
    getKeyStore,
    capture: (signal) =>
      leftoversCleared.then(() => captureSlackSession(shell, mainWindow.current(), signal)),
    validate: slackAuthTest,
    clearCaptureSession,
  });
}
