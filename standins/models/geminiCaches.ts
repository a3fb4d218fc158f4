import { asRecord } from '../../src/shared/input.ts';
import { failure } from './gemini.ts';
import type { HttpReply, SeenRequest } from './scriptedServer.ts';

const MIN_TOKENS = 4096;

/**
 * The context caches of the Gemini API: the parts that a request leaves out come from the cache that it
 * names.
 */
export function createGeminiCaches() {
  const caches = new Map<string, { readonly json: Record<string, unknown>; tokens: number }>();
  let made = 0;
  return {
    /** Creates and deletes caches. Returns undefined for any other request. */
    answer({ method, path, json }: SeenRequest): HttpReply | undefined {
      const [, name] = /\/(cachedContents(?:\/[^/]+)?)$/.exec(path) ?? [];
      if (!name) return undefined;
      if (method === 'DELETE') {
        return caches.delete(name) ? { status: 200, body: {} } : notFound();
      }
      const content = asRecord(json);
      const tokens = Math.ceil(JSON.stringify(content).length / 4);
      if (tokens < MIN_TOKENS) return tooSmall(tokens);
      const own = `cachedContents/standin-${(made += 1)}`;
      caches.set(own, { json: content, tokens });
      return {
        status: 200,
        body: { name: own, model: content['model'], usageMetadata: { totalTokenCount: tokens } },
      };
    },
    /** Returns the request with the contents of its cache, and how many tokens the cache saves. */
    fill(request: SeenRequest): { readonly request: SeenRequest; readonly cached: number } {
      const sent = asRecord(request.json);
      const cache = caches.get(String(sent['cachedContent']));
      if (!cache) return { request, cached: 0 };
      const contents = [cache.json['contents'], sent['contents']].flat();
      return {
        request: { ...request, json: { ...cache.json, ...sent, contents } },
        cached: cache.tokens,
      };
    },
  };
}

const notFound = () => failure(404, 'NOT_FOUND', 'Cached content not found.');

const tooSmall = (tokens: number) =>
  failure(
    400,
    'INVALID_ARGUMENT',
    `Cached content is too small. total_token_count=${tokens}, min_total_token_count=${MIN_TOKENS}`,
  );
