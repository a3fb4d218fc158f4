/**
 * Returns whether a run may show the address: either a blank page, or a page on exactly one of these
 * hosts. Consent to a site doesn't cover its subdomains.
 */
export function hostAllowed(url: string, allowed: readonly string[]): boolean {
  if (url === 'about:blank') return true;
  if (!URL.canParse(url)) return false;
  const { protocol, hostname } = new URL(url);
  if (protocol !== 'https:' && protocol !== 'http:') return false;
  return allowed.some((host) => host.toLowerCase() === hostname.toLowerCase());
}
