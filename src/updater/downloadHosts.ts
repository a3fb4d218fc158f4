import { PROD_WEB_URL } from '../trust/appRuntime.ts';

const APP_HOST = new URL(PROD_WEB_URL).hostname;

/** The product's own site, which is separate from the web app. */
export const PRODUCT_DOMAIN = APP_HOST.replace(/^app\./, '');

/** The hosts to which a published download address may point. */
export const DOWNLOAD_HOSTS: ReadonlySet<string> = new Set([
  PRODUCT_DOMAIN,
  `app.${PRODUCT_DOMAIN}`,
  `downloads.${PRODUCT_DOMAIN}`,
]);

export const FALLBACK_DOWNLOAD_URL = `https://${PRODUCT_DOMAIN}/download`;

/**
 * Returns the address if it is on the product's own hosts and uses https, otherwise the download page.
 */
export function safeDownloadUrl(address: string): string {
  if (!URL.canParse(address)) return FALLBACK_DOWNLOAD_URL;
  const url = new URL(address);
  const isOwn =
    url.protocol === 'https:' &&
    url.username === '' &&
    url.password === '' &&
    url.port === '' &&
    DOWNLOAD_HOSTS.has(url.hostname);
  return isOwn ? url.href : FALLBACK_DOWNLOAD_URL;
}
