import { createHash } from 'node:crypto';

/** The API doesn't cache prompts with fewer tokens than this. */
const OPENAI_MIN_CACHEABLE_PROMPT_TOKENS = 1024;

/**
 * Returns a key for the system prompt, which is what the calls of a role have in common, so that they
 * reach the same cache. Undefined for a blank prompt.
 */
export function promptCacheKeyForSystem(system: string | undefined): string | undefined {
  if (!system?.trim()) return undefined;
  return `kelvo:${createHash('sha1').update(system, 'utf8').digest('hex').slice(0, 16)}`;
}

/**
 * Estimates, for diagnostics, whether the unchanging start of a prompt is long enough to be cached at
 * all.
 */
export function estimateCachePrefix(system: string | undefined, head: string | undefined) {
  const systemTokens = estimateTokens(system);
  const headTokens = estimateTokens(head);
  const stablePrefixTokens = systemTokens + headTokens;
  return {
    systemTokens,
    headTokens,
    stablePrefixTokens,
    clearsFloor: stablePrefixTokens >= OPENAI_MIN_CACHEABLE_PROMPT_TOKENS,
  };
}

function estimateTokens(text = ''): number {
  return Math.ceil(text.trim().length / 4);
}
