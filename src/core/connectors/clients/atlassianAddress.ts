const CLOUD_DOMAIN = '.atlassian.net';

/**
 * Companies often name their own server after the product. Whoever has such a site at Atlassian can enter
 * its whole address.
 */
const PRODUCTS = ['jira', 'confluence', 'wiki'];

/**
 * Returns the address to which every path is appended, or null if the text names no site at Atlassian.
 * Every request carries the API token, so it is always encrypted, and only a bare name is completed: the
 * address of a company's own server would become that of a stranger's site.
 */
export function normalizeAtlassianBaseUrl(serviceUrl: string): string | null {
  const site = serviceUrl.trim().toLowerCase();
  if (/^[a-z\d-]+$/.test(site)) {
    return PRODUCTS.includes(site) ? null : `https://${site}${CLOUD_DOMAIN}`;
  }
  const address = `https://${site.replace(/^https?:\/\//, '')}`;
  const host = URL.canParse(address) ? new URL(address).hostname : '';
  return host.endsWith(CLOUD_DOMAIN) ? `https://${host}` : null;
}
