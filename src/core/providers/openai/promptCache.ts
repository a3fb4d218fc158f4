import { createHash } from 'node:crypto';

/** The API caches nothing below so many tokens. */
const OPENAI_MIN_CACHEABLE_PROMPT_TOKENS = 1024;

/**
 * One key for each system prompt, which is the part that the calls of a role share: it leads them to
 * the same cache. None for a blank prompt.
 */
export function promptCacheKeyForSystem(system: string | undefined): string | undefined {
  if (!system?.trim()) return undefined;
  return `kelvo:${createHash('sha1').update(system, 'utf8').digest('hex').slice(0, 16)}`;
}

/** A rough measure, for diagnostics, of whether a prompt's stable beginning can be cached at all. */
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
