import type OpenAI from 'openai';

import type { FetchFn } from '../../../shared/http.ts';
import { loadVendorFetch, VENDOR_TIMEOUT_MS } from '../vendorFetch.ts';

/** The client for the OpenAI API and for servers that speak it. The program has its own retry. */
export async function createOpenAIClient(options: {
  apiKey: string;
  /** The vendor's own address unless given. */
  baseURL?: string | undefined;
  timeoutMs?: number | undefined;
  /** Unless given, one that waits as long as the time-out says, but can't upload files. */
  fetch?: FetchFn | undefined;
}): Promise<OpenAI> {
  const { default: Client } = await import('openai');
  return new Client({
    apiKey: options.apiKey,
    // Else those of the person's shell go along, and the vendor refuses a key that isn't theirs.
    organization: null,
    project: null,
    adminAPIKey: null,
    baseURL: options.baseURL,
    timeout: options.timeoutMs ?? VENDOR_TIMEOUT_MS,
    maxRetries: 0,
    // Else a variable of the environment could have it print what is said in a meeting.
    logLevel: 'warn',
    fetch: await loadVendorFetch(options.fetch),
  });
}
