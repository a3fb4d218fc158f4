import semver from 'semver';

import { backEndUrl } from '../shared/backEndUrl.ts';
import { type FetchFn, httpRequest } from '../shared/http.ts';
import { textField } from '../shared/input.ts';

/** What the back end says of old versions, to everybody and without a token. */
export interface AppPolicy {
  readonly minSupportedVersion: string;
  /** Where a new version can be had by hand. */
  readonly downloadUrl: string;
}

const TIMEOUT_MS = 30_000;

/** The policy, or none when there is no usable one; fails when the back end can't be asked. */
export async function fetchAppPolicy(
  webAppUrl: string,
  fetchFn: FetchFn = fetch,
): Promise<AppPolicy | undefined> {
  const reply = await httpRequest(fetchFn, {
    url: backEndUrl(webAppUrl, '/api/desktop/app-policy'),
    timeoutMs: TIMEOUT_MS,
  });
  if ('error' in reply) throw new Error(reply.error);
  if (!reply.ok) return undefined;
  if (reply.json === undefined) throw new Error('the reply is not JSON');
  const minSupportedVersion = textField(reply.json, 'minSupportedVersion');
  const downloadUrl = textField(reply.json, 'downloadUrl');
  if (minSupportedVersion === undefined || downloadUrl === undefined) return undefined;
  return { minSupportedVersion, downloadUrl };
}

/** True only for two sound versions: a malformed policy never blocks anybody. */
export function isBelowMinimum(current: string, min: string): boolean {
  return semver.valid(current) !== null && semver.valid(min) !== null && semver.lt(current, min);
}
