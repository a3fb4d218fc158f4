import { copyFile, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { bundleForBrowser } from '../../scripts/bundles/bundle.ts';

/** Fixes the id under which the program knows the extension if it is loaded from a folder. */
const KEY =
  'MIIBIjANBgkqhkiG9w0BAQEFAAOCAQ8AMIIBCgKCAQEAxANn7y9qBkgXKUJlyD1NoyXKBWJnAA/+cuK5bc2ZVT6rG8s7flQvMdWLyWE08ceDKTGaNRJKWL7yW3ruhuuq1H1z9E3GE9XTxt1TIWLe1c8OdWk15tL05R/R11Vno11qGkvl+sSRAA08xAiM8L6+jTDUvgcvbSTFX60Bo3WUI1K/bFtfFkBQgeMZnaFG6xFbgN2evf9qEiLish8N/CmrPzn1+3ngtfF/MrjsRr5jJIMh33lQTTDdMtdd5gEReFBwtKEPzQY7P1BvvdOmFaD2SVfsFHRUvsNfADLXLBb6/kcqJR25A0/99R0st4U6MxTl/uety98fbVIIWsigNNCkmwIDAQAB';

const MANIFEST = {
  manifest_version: 3,
  name: 'Kelvo',
  version: '1.0.0',
  key: KEY,
  permissions: ['debugger', 'nativeMessaging', 'tabs', 'webNavigation'],
  background: { service_worker: 'background.js' },
};

/** Puts the extension into the folder, ready for the browser to load. */
export async function buildExtension(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  await Promise.all([
    writeFile(join(folder, 'manifest.json'), JSON.stringify(MANIFEST)),
    copyFile(join(import.meta.dirname, 'extension/consent.html'), join(folder, 'consent.html')),
    bundleForBrowser('extension', folder),
  ]);
}
