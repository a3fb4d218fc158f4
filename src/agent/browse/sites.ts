/** Sites that no run may ever show, even if the engineer allows them. */
const BLOCKED_HOSTS: readonly string[] = [
  // web mail
  'mail.google.com',
  'outlook.live.com',
  'outlook.office.com',
  'outlook.office365.com',
  'mail.yahoo.com',
  'mail.proton.me',
  'mail.zoho.com',
  // password managers
  '1password.com',
  'bitwarden.com',
  'dashlane.com',
  'keepersecurity.com',
  'lastpass.com',
  // administration consoles
  'admin.atlassian.com',
  'admin.google.com',
  'admin.microsoft.com',
  'console.aws.amazon.com',
  'console.cloud.google.com',
  'dashboard.stripe.com',
  'entra.microsoft.com',
  'portal.azure.com',
  // money
  'barclays.co.uk',
  'binance.com',
  'capitalone.com',
  'cash.app',
  'chase.com',
  'citi.com',
  'coinbase.com',
  'hsbc.com',
  'kraken.com',
  'payoneer.com',
  'paypal.com',
  'revolut.com',
  'venmo.com',
  'wellsfargo.com',
  'westernunion.com',
  'wise.com',
];

/**
 * A name of at least two parts, the last of which begins with a letter. This excludes IP addresses and
 * ports.
 */
const HOST_RE = /^(?=.{4,253}$)(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z][a-z0-9-]{0,62}$/;

const isWithin = (host: string, domain: string): boolean =>
  host === domain || host.endsWith(`.${domain}`);

export function isBlockedHost(host: string): boolean {
  // A name with a dot at its end leads to the same site.
  const lower = host.toLowerCase().replace(/(?<!\.)\.+$/, '');
  return lower.includes('bank') || BLOCKED_HOSTS.some((blocked) => isWithin(lower, blocked));
}

/** Returns the hosts that can be allowed, in lower case and without duplicates. */
export function normalizeHosts(hosts: unknown): string[] {
  const kept = new Set<string>();
  for (const entry of Array.isArray(hosts) ? hosts : []) {
    const host = typeof entry === 'string' ? entry.trim().toLowerCase() : '';
    if (HOST_RE.test(host) && !isBlockedHost(host)) kept.add(host);
  }
  return [...kept];
}

/** With a dot at its end. */
const MAX_HOST_CHARS = 254;

/** Returns the host of an HTTPS address, or undefined for any other. */
export function hostOf(url: string | undefined): string | undefined {
  if (url === undefined || !URL.canParse(url)) return undefined;
  const { protocol, hostname } = new URL(url);
  // A page can contain an address of any length.
  if (protocol !== 'https:' || hostname.length > MAX_HOST_CHARS) return undefined;
  return hostname.toLowerCase();
}

/** How telemetry identifies a site. The host itself may be named after somebody's employer. */
type BrowseToolKey = 'ga4' | 'salesforce' | 'dy' | 'other';

export function toolKeyForHost(host: string | undefined): BrowseToolKey {
  if (!host) return 'other';
  if (host === 'analytics.google.com') return 'ga4';
  if (isWithin(host, 'lightning.force.com') || isWithin(host, 'salesforce.com'))
    return 'salesforce';
  return isWithin(host, 'dynamicyield.com') ? 'dy' : 'other';
}
