import type Anthropic from '@anthropic-ai/sdk';

import { loadVendorFetch, VENDOR_TIMEOUT_MS } from '../vendorFetch.ts';

/** The client for the Messages API. The program has its own retry. */
export async function createAnthropicClient(
  apiKey: string,
  // Without an explicit one the client refuses requests for more than some 21,000 tokens.
  timeoutMs = VENDOR_TIMEOUT_MS,
): Promise<Anthropic> {
  const { default: Client } = await import('@anthropic-ai/sdk');
  return new Client({
    apiKey,
    timeout: timeoutMs,
    maxRetries: 0,
    // Else a variable of the environment could have it print what is said in a meeting.
    logLevel: 'warn',
    fetch: await loadVendorFetch(),
  });
}
