/*
 * Serves the dashboard and a second site with a certificate of its own, and checks that the
 * dashboard's switches make the browser accept the first without accepting the other.
 */
import { createServer } from 'node:https';

import { expect, test } from 'vitest';

import { makeCertificate } from '../services/standinCertificate.ts';
import { startServer } from '../startServer.ts';
import { startBrowser } from './browser.ts';
import { startDashboard } from './dashboard.ts';

test('the sample browser trusts the samples, and no forged certificate', async () => {
  const forged = await startServer(createServer(makeCertificate()));
  const dashboard = await startDashboard();
  const browser = await startBrowser({ switches: dashboard.switches });
  const send = await browser.openPage({ width: 800, height: 600 });
  // A navigation that fails doesn't reject; its result has an `errorText` instead.
  expect(await send('Page.navigate', { url: dashboard.url })).not.toHaveProperty('errorText');
  expect(await send('Page.navigate', { url: `https://localhost:${forged.port}` })).toMatchObject({
    errorText: 'net::ERR_CERT_AUTHORITY_INVALID',
  });
  await browser.close();
  await Promise.all([dashboard.close(), forged.close()]);
});
