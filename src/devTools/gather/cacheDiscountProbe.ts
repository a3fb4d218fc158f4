/*
 * Creates one Gemini cache from a long filler text, reads it the given number of times, and
 * returns the tokens read along with what they cost at the full and at the discounted rate.
 * runCacheDiscountProbe adds up the cached tokens that the replies report and passes the sum to
 * expectedCost. Both costs are calculated from the list prices below, so they are figures to hold
 * against the bill, not the bill itself.
 */
import type { GoogleModelsClient } from '../../core/providers/google/client.ts';
import { resolveGoogleCallTimeoutMs } from '../../shared/networkTimeouts.ts';
import { withCleanUp } from '../toolkit/commandLine.ts';
import type { ContextCaches } from './contextCaches.ts';

/**
 * Used for creating the cache and for reading it, since a Gemini cache only works with the model
 * that it was created for.
 */
export const CACHE_PROBE_MODEL = 'gemini-3.5-flash';
/** List prices in US dollars per million tokens. */
export const INPUT_PER_MTOK = 1.5;
/**
 * A tenth of the full price, so the expected gap is 90% of the full-rate cost.
 */
export const CACHED_PER_MTOK = 0.15;

/**
 * Ends with a space, so that the repeated copies don't run into each other.
 */
const PARAGRAPH =
  'The order service takes the shops’ orders and hands them to the warehouse. Each request carries an id that stays the same over all attempts, so that a second one can be told from a new order. All prices come from a service of their own, which tells every change on the event bus; whoever shows a price listens there. Payments are booked by the payment service alone, and an order is only packed once it says so. The gateway checks who is calling, and the services behind it trust what it passes on. Each service reports how long it took and how often it failed. ';
const PARAGRAPHS = 90;

/** Returns ordinary text, well above the minimum size for a Gemini cache. */
export function buildNoToolsHead(): string {
  return `Project notes (durable, no tools in this cache):\n${PARAGRAPH.repeat(PARAGRAPHS)}`;
}

interface ExpectedCost {
  readonly cacheReadTokens: number;
  readonly fullRateUsd: number;
  readonly discountedUsd: number;
  readonly gapUsd: number;
}

/**
 * Covers the cached tokens only, not the output or the storage. For 2,000,000 tokens, the full
 * rate gives $3.00, the discounted one $0.30, and the gap is $2.70.
 */
export function expectedCost(cacheReadTokens: number): ExpectedCost {
  const fullRateUsd = (cacheReadTokens / 1_000_000) * INPUT_PER_MTOK;
  const discountedUsd = (cacheReadTokens / 1_000_000) * CACHED_PER_MTOK;
  return { cacheReadTokens, fullRateUsd, discountedUsd, gapUsd: fullRateUsd - discountedUsd };
}

/** Reads a cache repeatedly with almost no other input, so that the bill is for the reads. */
export async function runCacheDiscountProbe(
  caches: ContextCaches,
  { models }: GoogleModelsClient,
  reads: number,
) {
  // The cache lives for 300 seconds, so all reads have to be finished within that time.
  const { name, usageMetadata } = await caches.create({
    model: CACHE_PROBE_MODEL,
    config: {
      systemInstruction: 'You reply with a single short word.',
      contents: [{ role: 'user', parts: [{ text: buildNoToolsHead() }] }],
      ttl: '300s',
    },
  });
  // Without a name, the cache can be neither read nor deleted, so this stops before any read is
  // paid for.
  if (!name) throw new Error('cache create returned no name');
  const config = {
    cachedContent: name,
    maxOutputTokens: 8,
    httpOptions: { timeout: resolveGoogleCallTimeoutMs() },
  };
  let totalCacheReadTokens = 0;
  await withCleanUp(
    async () => {
      for (let read = 0; read < reads; read += 1) {
        // The number makes each request different from the one before.
        const contents = [{ role: 'user', parts: [{ text: `Reply "ok" (${read}).` }] }];
        const reply = await models.generateContent({ model: CACHE_PROBE_MODEL, contents, config });
        totalCacheReadTokens += reply.usageMetadata?.cachedContentTokenCount ?? 0;
      }
    },
    // A cache that can't be deleted expires on its own.
    () => caches.delete({ name }).catch(() => undefined),
  );
  // The size of the cache as reported on creation. If each read hits all of it, the total is this
  // times the reads: 3 reads of 50,000 tokens give 150,000.
  const cachedPrefixTokens = usageMetadata?.totalTokenCount ?? 0;
  return {
    cachedPrefixTokens,
    reads,
    totalCacheReadTokens,
    expected: expectedCost(totalCacheReadTokens),
  };
}
