/**
 * The one rule by which a page is trusted, and the argument that carries the trusted origin to a
 * page's process. The page's script is built from this same source.
 */

/** The extra page argument by which a window is told which origin may get the bridge. */
export const APP_ORIGIN_ARG_PREFIX = '--kelvo-app-origin=';

/** The URL's serialised origin; none when it does not parse or its origin is opaque. */
export function originOf(url: string): string | undefined {
  if (!URL.canParse(url)) return undefined;
  const { origin } = new URL(url);
  return origin === 'null' ? undefined : origin;
}

/** The URL of a document, without query and fragment. */
export function documentUrl(url: string): string {
  return url.replace(/[?#].*$/s, '');
}

/** Whether the URL is on exactly the app origin: same scheme, host and port, and no credentials. */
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

/** The origin that the first such argument carries; an empty one is none and ends the search. */
export function readAppOriginArg(args: readonly string[]): string | undefined {
  const found = args.find((arg) => arg.startsWith(APP_ORIGIN_ARG_PREFIX));
  return found?.slice(APP_ORIGIN_ARG_PREFIX.length) || undefined;
}

/** Whether a document at this URL, in a page with these arguments, is lent the desktop bridge. */
export function appBridgeAllowedFor(url: string, args: readonly string[]): boolean {
  const origin = readAppOriginArg(args);
  return origin !== undefined && isTrustedAppUrl(url, origin);
}
