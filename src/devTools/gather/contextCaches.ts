import type { Caches, GoogleGenAI } from '@google/genai';

import type { LiveSurfaceDeps } from '../../agent/surfacing/liveSurfaceTypes.ts';
import { discreetFetch } from '../../core/providers/discreetFetch.ts';
import { readGoogleFailure } from '../../core/providers/google/errors.ts';
import { toGeminiFunctionDeclarations } from '../../core/tools/toGeminiFunctionDeclarations.ts';
import { errorText } from '../../shared/errors.ts';
import { resolveGoogleCallTimeoutMs } from '../../shared/networkTimeouts.ts';
import { cutText } from '../../shared/text.ts';

/** Gemini's caches for the beginning of a prompt. They cost something for as long as they are there. */
export type ContextCaches = Pick<Caches, 'create' | 'delete'>;

/** Somebody who has pressed Ctrl+C waits for it; what stays ends by itself a little later. */
const DELETE_TIMEOUT_MS = 10_000;

/** With failures in the vendor's words, not as the raw reply. */
export async function openContextCaches(apiKey: string): Promise<ContextCaches> {
  const { GoogleGenAI: Client } = await import('@google/genai');
  const { caches }: GoogleGenAI = new Client({
    apiKey,
    vertexai: false,
    httpOptions: { fetch: discreetFetch(fetch), timeout: resolveGoogleCallTimeoutMs() },
  });
  const told = (failure: unknown): never => {
    throw readGoogleFailure(failure, apiKey);
  };
  return {
    create: (request) => caches.create(request).catch(told),
    delete: (request) =>
      caches
        .delete({ ...request, config: { httpOptions: { timeout: DELETE_TIMEOUT_MS } } })
        .catch(told),
  };
}

export interface GeminiCacheWarmer {
  readonly warmCache: NonNullable<LiveSurfaceDeps['warmCache']>;
  /**
   * What became of the cache since the last call, and deletes it. Nothing when none was asked for: the
   * prompt has no head that stays the same.
   */
  finish(): Promise<{ cachedPrefixTokens?: number | undefined; cacheError?: string | undefined }>;
}

/** Caches just what the live path leaves out of its calls when it is given the cache's name. */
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
        // Mostly a head that is too small. The run then sends all of it, at the full price.
        last = { cacheError: cutText(errorText(error), 200) };
        return null;
      }
    },
    async finish() {
      const told = last;
      last = {};
      for (const name of names.splice(0)) {
        await caches.delete({ name }).catch(() => undefined);
      }
      return told;
    },
  };
}
