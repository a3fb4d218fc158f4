import type OpenAI from 'openai';

import type { FetchFn } from '../../../shared/http.ts';
import { loadVendorFetch, VENDOR_TIMEOUT_MS } from '../vendorFetch.ts';

/**
 * Creates the client for the OpenAI API and for servers that are compatible with it. Its retries are
 * off, because the program has its own.
 */
export async function createOpenAIClient(options: {
  apiKey: string;
  /** Defaults to the vendor's own address. */
  baseURL?: string | undefined;
  timeoutMs?: number | undefined;
  /** Defaults to one that respects the timeout but can't upload files. */
  fetch?: FetchFn | undefined;
}): Promise<OpenAI> {
  const { default: Client } = await import('openai');
  return new Client({
    apiKey: options.apiKey,
    // Otherwise the ones in the user's shell would be sent, and the vendor rejects keys that don't
    // belong to them.
    organization: null,
    project: null,
    adminAPIKey: null,
    baseURL: options.baseURL,
    timeout: options.timeoutMs ?? VENDOR_TIMEOUT_MS,
    maxRetries: 0,
    // Otherwise an environment variable could make it print what is said in a meeting.
    logLevel: 'warn',
    fetch: await loadVendorFetch(options.fetch),
  });
}
