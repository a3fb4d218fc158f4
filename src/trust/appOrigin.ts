/**
 * The single rule for trusting a page, and the argument that passes the trusted origin to a page's
 * process. The page's script is built from this same source.
 */

/** The additional page argument that names the origin whose pages may get the bridge. */
export const APP_ORIGIN_ARG_PREFIX = '--kelvo-app-origin=';

/** Returns the URL's serialised origin, or undefined if it is invalid or its origin is opaque. */
export function originOf(url: string): string | undefined {
  if (!URL.canParse(url)) return undefined;
  const { origin } = new URL(url);
  return origin === 'null' ? undefined : origin;
}

/** Returns the URL of a document without query and fragment. */
export function documentUrl(url: string): string {
  return url.replace(/[?#].*$/s, '');
}

/**
 * Returns whether the URL is on exactly the app origin: the same scheme, host and port, and no
 * credentials.
 */
export function isTrustedAppUrl(url: unknown, appOrigin: string): boolean {
  const expected = originOf(appOrigin);
  if (expected === undefined || typeof url !== 'string' || !URL.canParse(url)) return false;
  const { protocol, username, password, origin } = new URL(url);
  if (protocol !== 'https:' && protocol !== 'http:') return false;
  return username === '' && password === '' && origin === expected;
}

export function appOriginArg(origin: string): string {
  return `${APP_ORIGIN_ARG_PREFIX}${origin}`;
}

/**
 * Returns the origin in the first such argument. An empty one means that there is no origin, and ends
 * the search.
 */
export function readAppOriginArg(args: readonly string[]): string | undefined {
  const found = args.find((arg) => arg.startsWith(APP_ORIGIN_ARG_PREFIX));
  return found?.slice(APP_ORIGIN_ARG_PREFIX.length) || undefined;
}

/** Returns whether a document at this URL, in a page with these arguments, gets the desktop bridge. */
export function appBridgeAllowedFor(url: string, args: readonly string[]): boolean {
  const origin = readAppOriginArg(args);
  return origin !== undefined && isTrustedAppUrl(url, origin);
}
