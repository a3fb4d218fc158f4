/*
 * Opens the sign-in address in a browser with the extension, gives it time to sign in, then goes
 * to the list of opportunities and reads its text until the expected word appears. The check
 * passes only if the browser is then on the org's lightning host and the word was found.
 */
import { writeFile } from 'node:fs/promises';

import { openExtensionRun } from '../../src/agent/browse/extension/extensionRun.ts';
import { BROWSE_VIEWPORT } from '../../src/agent/browse/loop/browseRun.ts';
import { runCommand, withCleanUp } from '../../src/devTools/toolkit/commandLine.ts';
import { envText } from '../../src/shared/env.ts';
import { isHeadless } from '../../src/shell/isHeadless.ts';
import { launchExtensionHarness } from '../../standins/browser/extensionHarness.ts';
import { crmHosts, crmSignInUrl } from './crmOrg.ts';

/**
 * Covers the slowest expected case: up to 60 seconds for the sf command, 6 for signing in and 30
 * for the looks make 96, which leaves 84 for the browser.
 */
const LIMIT_MS = 180_000;
const SIGN_IN_MS = 6_000;
const LOOKS = 30;

await runCommand({
  path: import.meta.filename,
  about: `Checks whether a fresh browser can sign in to the CRM org that some questions are about. Calls no
model. Its options are environment variables:
  CU_ORG       the org's alias in the sf command (kelvo-bench)
  SMOKE_SHOT   file for a screenshot of the page that was read`,
  flags: {},
  failure: '[crm] failed:',
  async run() {
    // `unref` lets the process end as soon as the work is done, instead of waiting for this timer.
    setTimeout(() => {
      console.error('[crm] failed: it took too long');
      process.exit(1);
    }, LIMIT_MS).unref();
    const signInUrl = await crmSignInUrl();
    const hosts = crmHosts(signInUrl);
    const { bridge, close } = await launchExtensionHarness({ isHeadless: isHeadless(process.env) });
    await withCleanUp(async () => {
      const { driver } = await openExtensionRun(bridge, {
        startUrl: signInUrl,
        allowedHosts: Object.values(hosts),
        ...BROWSE_VIEWPORT,
      });
      // Leaving the page too early could interrupt the sign-in before the browser has its session.
      await driver.wait(SIGN_IN_MS);
      await driver.goto(`https://${hosts.lightning}/lightning/o/Opportunity/list`);
      let text = '';
      // The shortened word matches both “Opportunity” and “Opportunities”. The loop ends at the
      // first match, or after 30 looks a second apart.
      for (let look = 0; look < LOOKS && !text.includes('Opportunit'); look += 1) {
        await driver.wait(1_000);
        // The page may be redirecting to another one.
        text = await driver
          .evaluate(() => document.body.innerText.slice(0, 4_000), null)
          .catch(() => '');
      }
      // Taken before the check, so that a failed sign-in leaves a picture too.
      const shot = envText(process.env, 'SMOKE_SHOT');
      if (shot !== undefined) await writeFile(shot, await driver.screenshot('png'));
      const { host } = new URL(await driver.url());
      if (host !== hosts.lightning || !text.includes('Opportunit')) {
        throw new Error(`the list of opportunities didn't load; the page is on ${host}`);
      }
      console.log(`[crm] signed in and read ${host}`);
    }, close);
  },
});
