/**
 * Whether a run may show the address: a blank page, or one of exactly these hosts. Consent to a site
 * says nothing about its subdomains.
 */
export function hostAllowed(url: string, allowed: readonly string[]): boolean {
  if (url === 'about:blank') return true;
  if (!URL.canParse(url)) return false;
  const { protocol, hostname } = new URL(url);
  if (protocol !== 'https:' && protocol !== 'http:') return false;
  return allowed.some((host) => host.toLowerCase() === hostname.toLowerCase());
}
