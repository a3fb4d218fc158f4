import { requestBackEnd } from '../../shared/backEnd.ts';
import type { FetchFn } from '../../shared/http.ts';

/**
 * Resolves to a newer bundle than the given version, unchanged, or to undefined if there is none.
 * Rejects if this can't be found out now.
 */
export type BundleFetcher = (since: string) => Promise<unknown>;

/** Many times the size of the prompts. Reading a longer answer would block the program. */
const MAX_BYTES = 4 * 1024 * 1024;

export function httpBundleFetcher(options: {
  readonly webAppUrl: string;
  getToken(): string | undefined;
  readonly appVersion: string;
  readonly fetch?: FetchFn;
}): BundleFetcher {
  const appVersion = encodeURIComponent(options.appVersion);
  return async (since) => {
    const reply = await requestBackEnd(options.fetch ?? fetch, {
      baseUrl: options.webAppUrl,
      route: `/api/desktop/config-bundle?since=${encodeURIComponent(since)}&appVersion=${appVersion}`,
      token: options.getToken(),
      maxBytes: MAX_BYTES,
    });
    if (reply.ok) return reply.json;
    if (reply.status === 304) return undefined;
    throw new Error(`config-bundle fetch failed: ${reply.error}`);
  };
}
