/*
 * Builds a fetcher that asks a server for a config bundle newer than the caller's version. The
 * parsed JSON is passed on unchecked, so its shape is the caller's to verify.
 */
import { type FetchFn, httpRequest } from '../shared/http.ts';

/** A bundle newer than the version named, as it came, or none; fails when it can't be said now. */
export type BundleFetcher = (since: string) => Promise<unknown>;

const TIMEOUT_MS = 30_000;

export function httpBundleFetcher(options: {
  readonly url: string;
  /**
   * Called anew for every fetch, so a changed token is picked up.
   */
  getToken(): string | undefined;
  readonly appVersion: string;
  readonly fetch?: FetchFn;
}): BundleFetcher {
  const appVersion = encodeURIComponent(options.appVersion);
  return async (since) => {
    const reply = await httpRequest(options.fetch ?? fetch, {
      url: `${options.url}?since=${encodeURIComponent(since)}&appVersion=${appVersion}`,
      token: options.getToken(),
      timeoutMs: TIMEOUT_MS,
    });
    if ('error' in reply) throw new Error(`config-bundle fetch failed: ${reply.error}`);
    // Must precede the `ok` check: 304 is no 2xx status, and "nothing newer" would become an
    // error.
    if (reply.status === 304) return undefined;
    if (!reply.ok) throw new Error(`config-bundle fetch failed: ${reply.status}`);
    if (reply.json === undefined) throw new Error('config-bundle fetch failed: not JSON');
    return reply.json;
  };
}
