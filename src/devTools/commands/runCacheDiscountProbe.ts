/*
 * Reads one Gemini cache many times and prints two predicted costs, one at the full input price
 * and one at the cached price. The program can't settle the question itself, because the token
 * counts in the replies don't show what was billed; a person has to compare the next invoice with
 * the two sums.
 */
import { createGoogleClient } from '../../core/providers/google/client.ts';
import {
  CACHE_PROBE_MODEL,
  CACHED_PER_MTOK,
  INPUT_PER_MTOK,
  runCacheDiscountProbe,
} from '../gather/cacheDiscountProbe.ts';
import { openContextCaches } from '../gather/contextCaches.ts';
import { positiveOr, runCommand } from '../toolkit/commandLine.ts';
import { googleKey } from '../toolkit/toolKeys.ts';

const DEFAULT_READS = 30;

await runCommand({
  path: import.meta.filename,
  about: `Are reads from a Gemini cache without tools billed at the lower price? Reads one many times; the
next day's invoice then shows the answer, if nothing else ran on that day. Needs a Google key in
GOOGLE_API_KEY.`,
  flags: { reads: { value: 'NUMBER', isNumber: true, help: `number of reads (${DEFAULT_READS})` } },
  failure: '[cache-discount-probe] failed:',
  async run({ reads: readsOption }) {
    const apiKey = googleKey();
    if (!apiKey) throw new Error('GOOGLE_API_KEY required');
    // The result is a whole number of at least 1: 2.7 becomes 2, and 0.5 would be rounded down to
    // 0 but is raised to 1. Without the option it is 30.
    const reads = Math.max(1, Math.floor(positiveOr(readsOption, DEFAULT_READS)));
    console.log(`[cache-discount-probe] ${CACHE_PROBE_MODEL} · NO-TOOLS cache · ${reads} reads`);
    const caches = await openContextCaches(apiKey);
    const result = await runCacheDiscountProbe(caches, createGoogleClient({ apiKey }), reads);
    // These are calculated from token counts and list prices, not measured. More reads widen the
    // gap between the two sums, which makes them easier to tell apart on an invoice.
    const { fullRateUsd, discountedUsd, gapUsd } = result.expected;
    console.log(
      [
        '',
        `  cached-prefix tokens:   ${result.cachedPrefixTokens} (no tools; must be ≥ 4096)`,
        `  reads:                  ${result.reads}`,
        `  total cache-read tokens:${result.totalCacheReadTokens}  (in-band only — NOT proof of a billed rate)`,
        '',
        `  ⚖️  TOMORROW'S ${CACHE_PROBE_MODEL} INVOICE (run this ALONE on a clean day):`,
        `     ≈ $${fullRateUsd.toFixed(4)}  → FULL rate → discount does NOT engage even without tools (broader than tools)`,
        `     ≈ $${discountedUsd.toFixed(4)}  → DISCOUNTED → tools CONFIRMED as the blocker (with-tools run was $1.95 full-rate)`,
        `     gap to look for: ~$${gapUsd.toFixed(4)} (${Math.round(INPUT_PER_MTOK / CACHED_PER_MTOK)}× — unmistakable)`,
      ].join('\n'),
    );
  },
});
