import semver from 'semver';

import { requestBackEnd } from '../shared/backEnd.ts';
import type { FetchFn } from '../shared/http.ts';
import { textField } from '../shared/input.ts';

/** The back end's rules for old versions, which everybody can read without a token. */
export interface AppPolicy {
  readonly minSupportedVersion: string;
  /** Where a new version can be downloaded manually. */
  readonly downloadUrl: string;
}

/**
 * Returns the policy, or undefined if there is no valid one. Rejects if the back end can't be reached.
 */
export async function fetchAppPolicy(
  webAppUrl: string,
  fetchFn: FetchFn = fetch,
): Promise<AppPolicy | undefined> {
  const reply = await requestBackEnd(fetchFn, {
    baseUrl: webAppUrl,
    route: '/api/desktop/app-policy',
  });
  if (!reply.ok) {
    if (reply.status === 0) throw new Error(reply.error);
    return undefined;
  }
  const minSupportedVersion = textField(reply.json, 'minSupportedVersion');
  const downloadUrl = textField(reply.json, 'downloadUrl');
  if (minSupportedVersion === undefined || downloadUrl === undefined) return undefined;
  return { minSupportedVersion, downloadUrl };
}

/** Returns true only for two valid versions, so that a malformed policy never blocks anybody. */
export function isBelowMinimum(current: string, min: string): boolean {
  return semver.valid(current) !== null && semver.valid(min) !== null && semver.lt(current, min);
}
