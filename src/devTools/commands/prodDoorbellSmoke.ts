/*
 * Connects to the relay's doorbell with the desktop's token and prints a numbered, timed line for
 * each ring. It builds no consumer, so a ring leads to nothing but the count. After connecting, it
 * repeats the count at intervals until the process is ended.
 */
import { envText } from '../../shared/env.ts';
import { PROD_WEB_URL } from '../../trust/appRuntime.ts';
import { openProbeRelay } from '../phone/probeRelay.ts';
import { runCommand } from '../toolkit/commandLine.ts';

const REPORT_EVERY_MS = 15_000;

await runCommand({
  path: import.meta.filename,
  about: `Does the deployed relay ring the doorbell? Listens until you stop it, and takes no questions. Needs
the desktop's token in PROD_DESKTOP_TOKEN and the database's key in FIREBASE_WEB_API_KEY. PROD_RELAY
selects another relay.`,
  flags: {},
  failure: '[smoke] failed:',
  async run() {
    const token = envText(process.env, 'PROD_DESKTOP_TOKEN');
    const apiKey = envText(process.env, 'FIREBASE_WEB_API_KEY');
    if (!token || !apiKey) {
      throw new Error('PROD_DESKTOP_TOKEN and FIREBASE_WEB_API_KEY required');
    }
    const relayUrl = envText(process.env, 'PROD_RELAY') ?? PROD_WEB_URL;
    let rings = 0;
    // The relay identifies users by the token, so the user's id doesn't matter for listening.
    const { createDoorbell } = openProbeRelay(relayUrl, token, 'smoke');
    const doorbell = createDoorbell(apiKey, () => {
      rings += 1;
      console.log(`RING #${rings} ${new Date().toISOString()}`);
    });
    const outcome = await doorbell.connectNow();
    // Printed before the check below, so the error code is visible even though the thrown message
    // leaves it out.
    console.log(`connect ok=${outcome.ok} err=${outcome.ok ? '-' : outcome.errorCode}`);
    if (!outcome.ok) throw new Error('the doorbell did not connect');
    console.log('SOCKET HELD against the production relay — listening');
    // Shows during a quiet spell that the tool is still running and that no ring was missed on
    // screen.
    setInterval(() => console.log(`... rings=${rings}`), REPORT_EVERY_MS);
    await new Promise(() => undefined);
  },
});
