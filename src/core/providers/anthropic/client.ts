import type Anthropic from '@anthropic-ai/sdk';

import { loadVendorFetch, VENDOR_TIMEOUT_MS } from '../vendorFetch.ts';

/** Creates the client for the Messages API. Its retries are off, because the program has its own. */
export async function createAnthropicClient(
  apiKey: string,
  // Without an explicit timeout, the client refuses requests for more than about 21,000 tokens.
  timeoutMs = VENDOR_TIMEOUT_MS,
): Promise<Anthropic> {
  const { default: Client } = await import('@anthropic-ai/sdk');
  return new Client({
    apiKey,
    timeout: timeoutMs,
    maxRetries: 0,
    // Otherwise an environment variable could make it print what is said in a meeting.
    logLevel: 'warn',
    fetch: await loadVendorFetch(),
  });
}
