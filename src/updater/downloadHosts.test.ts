/*
 * Tests which download addresses are kept and which give way to the download page.
 */
import { expect, test } from 'vitest';

import { FALLBACK_DOWNLOAD_URL, PRODUCT_DOMAIN, safeDownloadUrl } from './downloadHosts.ts';

test("an address on the product's own hosts is opened in its normal form", () => {
  // Parsing lowercases the scheme and host and drops 443, the default for https, so the port check
  // sees none.
  expect(safeDownloadUrl(`HTTPS://Downloads.${PRODUCT_DOMAIN}:443/mac`)).toBe(
    `https://downloads.${PRODUCT_DOMAIN}/mac`,
  );
});

test.each([
  `http://${PRODUCT_DOMAIN}/download`,
  `https://${PRODUCT_DOMAIN}:8443/download`,
  `https://user@${PRODUCT_DOMAIN}/download`,
  `https://${PRODUCT_DOMAIN}.evil.example/download`,
  'file:///etc/passwd',
  '',
])('replaces %j with the download page', (address) => {
  expect(safeDownloadUrl(address)).toBe(FALLBACK_DOWNLOAD_URL);
});
