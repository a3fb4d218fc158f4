import { type FetchFn, httpRequest } from '../../shared/http.ts';

/**
 * Resolves to a newer bundle than the given version, unchanged, or to undefined if there is none.
 * Rejects if this can't be found out now.
 */
export type BundleFetcher = (since: string) => Promise<unknown>;

const TIMEOUT_MS = 30_000;
/** Many times the size of the prompts. Reading a longer answer would block the program. */
const MAX_BYTES = 4 * 1024 * 1024;

export function httpBundleFetcher(options: {
  readonly url: string;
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
      maxBytes: MAX_BYTES,
    });
    if ('error' in reply) throw new Error(`config-bundle fetch failed: ${reply.error}`);
    if (reply.status === 304) return undefined;
    if (!reply.ok) throw new Error(`config-bundle fetch failed: ${reply.status}`);
    if (reply.json === undefined) throw new Error('config-bundle fetch failed: not JSON');
    return reply.json;
  };
}
