import type { Caches } from '@google/genai';

import type { LiveSurfaceDeps } from '../../agent/surfacing/liveSurfaceTypes.ts';
import { loadVendorClient } from '../../core/providers/google/client.ts';
import { readGoogleFailure } from '../../core/providers/google/errors.ts';
import { toGeminiFunctionDeclarations } from '../../core/tools/toGeminiFunctionDeclarations.ts';
import { errorText } from '../../shared/errors.ts';
import { resolveGoogleCallTimeoutMs } from '../../shared/networkTimeouts.ts';
import { cutText } from '../../shared/text.ts';

/** Gemini's caches for the beginning of a prompt. They cost money for as long as they exist. */
export type ContextCaches = Pick<Caches, 'create' | 'delete'>;

/**
 * A user who has pressed Ctrl+C is waiting for this. A cache that isn't deleted in time expires a
 * little later.
 */
const DELETE_TIMEOUT_MS = 10_000;

/** Returns a client that reports failures in the vendor's words, not as the raw reply. */
export async function openContextCaches(apiKey: string): Promise<ContextCaches> {
  const { caches } = await loadVendorClient(apiKey, { timeout: resolveGoogleCallTimeoutMs() });
  const rethrow = (failure: unknown): never => {
    throw readGoogleFailure(failure, apiKey);
  };
  return {
    create: (request) => caches.create(request).catch(rethrow),
    delete: (request) =>
      caches
        .delete({ ...request, config: { httpOptions: { timeout: DELETE_TIMEOUT_MS } } })
        .catch(rethrow),
  };
}

export interface GeminiCacheWarmer {
  readonly warmCache: NonNullable<LiveSurfaceDeps['warmCache']>;
  /**
   * Returns what happened to the cache since the last call, and deletes it. The result is empty if no
   * cache was requested, because the prompt has no stable beginning.
   */
  finish(): Promise<{ cachedPrefixTokens?: number | undefined; cacheError?: string | undefined }>;
}

/** Caches exactly what the live path leaves out of its calls once it has the cache's name. */
export function createGeminiCacheWarmer(
  caches: ContextCaches,
  ttlSeconds = 600,
): GeminiCacheWarmer {
  let last: Awaited<ReturnType<GeminiCacheWarmer['finish']>> = {};
  const names: string[] = [];
  return {
    async warmCache({ systemPrompt, tools, stableHead, model }) {
      const functionDeclarations = toGeminiFunctionDeclarations(tools);
      try {
        const { name, usageMetadata } = await caches.create({
          model,
          config: {
            systemInstruction: systemPrompt,
            ...(functionDeclarations.length > 0 && { tools: [{ functionDeclarations }] }),
            contents: [{ role: 'user', parts: [{ text: stableHead }] }],
            ttl: `${ttlSeconds}s`,
          },
        });
        if (!name) throw new Error('create returned no name');
        names.push(name);
        last = { cachedPrefixTokens: usageMetadata?.totalTokenCount ?? 0 };
        return name;
      } catch (error) {
        // Usually because the head is too small. The run then sends all of it, at full price.
        last = { cacheError: cutText(errorText(error), 200) };
        return null;
      }
    },
    async finish() {
      const result = last;
      last = {};
      for (const name of names.splice(0)) {
        await caches.delete({ name }).catch(() => undefined);
      }
      return result;
    },
  };
}
