import { errorText } from '../../../shared/errors.ts';
import type { UnknownRecord } from '../../../shared/input.ts';
import { normalizeAtlassianBaseUrl } from './atlassianAddress.ts';
import { fetchRecord, type HttpFetch, StatusError } from './http.ts';

/** The credentials of one Atlassian account. The clients receive them with every call. */
export interface AtlassianCreds {
  readonly apiKey: string;
  /** The site as the engineer typed it: its name, its host or its address. */
  readonly serviceUrl: string;
  readonly serviceEmail: string;
}

/** Throws if the credentials name no site at Atlassian, so that nobody else ever gets them. */
export function siteOf({ serviceUrl }: AtlassianCreds): string {
  const site = normalizeAtlassianBaseUrl(serviceUrl);
  if (site === null) throw new Error('The stored address is not a site at Atlassian');
  return site;
}

export function atlassianHeaders(creds: AtlassianCreds) {
  const account = Buffer.from(`${creds.serviceEmail}:${creds.apiKey}`).toString('base64');
  return { Authorization: `Basic ${account}`, Accept: 'application/json' };
}

/** Escapes a string for use between the quotes of a JQL or CQL string. */
export function escapeQuoted(text: string): string {
  return text.replace(/[\\"]/g, '\\$&');
}

/** Requests a path from the account's site. A body is posted as JSON. */
export async function askSite(
  fetchImpl: HttpFetch,
  creds: AtlassianCreds,
  failure: string,
  path: string,
  body?: UnknownRecord,
): Promise<UnknownRecord> {
  const headers = atlassianHeaders(creds);
  const request = body && {
    method: 'POST' as const,
    headers: { ...headers, 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  };
  return await fetchRecord(fetchImpl, failure, `${siteOf(creds)}${path}`, request ?? { headers });
}

export interface DiscoveryFailure {
  readonly errorCode: 'AUTH_FAILED' | 'CONNECTOR_ERROR';
  readonly text: string;
}

/** Returns one list of what the engineer has on the site. Never rejects. */
export async function discover<Item>(
  fetchImpl: HttpFetch,
  creds: AtlassianCreds,
  failure: string,
  path: string,
  read: (answer: UnknownRecord) => Item[],
): Promise<{ readonly items: Item[] } | DiscoveryFailure> {
  try {
    return { items: read(await askSite(fetchImpl, creds, failure, path)) };
  } catch (error) {
    const isRefused = error instanceof StatusError && [401, 403].includes(error.status);
    return { errorCode: isRefused ? 'AUTH_FAILED' : 'CONNECTOR_ERROR', text: errorText(error) };
  }
}
