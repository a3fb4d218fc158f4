import { decodedAddress } from './decodedAddress.ts';

/** Under these names, text that only contains an address is looked up, not opened. */
const SEARCHES = /^(?:q|query|search\w*|s|k|text|terms?|keywords?|filters?|jql)$/i;
/** A sign-in address also says what for, in the form of an address that nobody opens. */
const SIGN_IN =
  /log[-_]?in|sign[-_]?in(?!g)|(?<![a-z])(?:o?auth2?|authori[sz]e|openid|sso|saml2?|cas|accounts)(?![a-z])/i;
const SIGN_IN_PURPOSES = /^(?:scope|audience|resource|wtrealm)$/i;
/** Sites lead on to what these say. Only there, "other.example/page" is a site rather than a file. */
export const PAGE_NAMES =
  /^(?:u|ur[il]|to|next|goto|target|dest\w*|continue|redirect\w*|return\w*)$|(?:src|href|link)s?(?:\[\d*\])?$/i;
/** Only under such a name is "other.example" a site rather than a person or a menu. */
const ADDRESS_NAMES = /ur[il]s?(?:\[\d*\])?$/i;

/** As lenient as browsers are: "https:other.example" and "\\other.example" lead there as well. */
const FULL_ADDRESS = /^\+*(?:(?:https?|ftp):[\\/]*|[\\/]{2,})(.+)/i;
const BARE_ADDRESS = /^(?:[\w-]+\.)+[a-z\d-]+(?:[:\\/].*)?$/i;
const FILE_TYPES =
  'html?|php|aspx?|jsp|do|pdf|png|jpe?g|gif|svg|webp|js|css|json|xml|ya?ml|txt|csv|docx?|xlsx?|pptx?';
const FILE = new RegExp(`^[^\\\\/]+\\.(?:${FILE_TYPES})$`, 'i');
/** "?u=other.example?x" means "other.example/?x", but "?u=page.php?x" names a file. */
const WITHOUT_PATH = new RegExp(`(=[\\w.-]+)(?<!\\.(?:${FILE_TYPES}))\\?`, 'gi');
/** How "http" begins in Base64. Some sites put their own prefix before it. */
const BASE64_ADDRESS = /(?:a1)?(aHR0c[\w+/-]+)/g;

/**
 * Returns the other sites that an address names. Its own site may fetch them, and everything else in
 * the address would then reach them without anybody's consent.
 */
export function namedSites(address: string): string[] {
  if (!URL.canParse(address)) return [];
  const { host, hostname, pathname, search, hash } = new URL(address);
  const isSignIn = SIGN_IN.test(host + pathname);
  const [path = '', ...parameters] = decodedAddress(pathname + search + hash)
    .replace(/[\s\p{Cc}]+/gu, '')
    .replace(WITHOUT_PATH, '$1/?')
    .replace(BASE64_ADDRESS, (_, code: string) => Buffer.from(code, 'base64').toString())
    .split(/[?&#;]/);
  const addresses = [
    // Archives and proxies have the other address in their path. A path that begins with two slashes
    // leads elsewhere if its site redirects to it.
    /https?:[\\/].*|^[\\/]{2,}[^\\/]+\..*/i.exec(path)?.[0] ?? '',
    ...parameters.flatMap((parameter) => valuesIn(parameter, isSignIn)),
  ];
  const hosts = addresses
    .filter((value) => FULL_ADDRESS.test(value))
    // Such an address may have yet another one in its path.
    .flatMap((value) => value.split(/(?=https?:[\\/])/i))
    .map((value) => `https://${FULL_ADDRESS.exec(value)?.[1] ?? ''}`)
    .filter((site) => URL.canParse(site))
    .map((site) => new URL(site).hostname);
  return [...new Set(hosts)].filter((named) => named !== hostname).map((to) => `https://${to}/`);
}

/** Returns the parts of a parameter that the site may take for an address. */
function valuesIn(parameter: string, isSignIn: boolean): string[] {
  const [, name = '', value = ''] = /^(?:([^=:/]*)=)?(.*)$/.exec(parameter) ?? [];
  if (isSignIn && SIGN_IN_PURPOSES.test(name)) return [];
  const isAddress = ADDRESS_NAMES.test(name) || (PAGE_NAMES.test(name) && /[\\/]/.test(value));
  if (isAddress && BARE_ADDRESS.test(value) && !FILE.test(value)) return [`//${value}`];
  if (SEARCHES.test(name)) return [value];
  // In a JSON object, strings are in quotes. In a list, they are separated by commas.
  return value.split(/^[[{]/.test(value) ? /(?<!\\)"/ : /[,|]/);
}
