import type OpenAI from 'openai';

import type { FetchFn } from '../../../shared/http.ts';
import { loadPatientFetch } from '../patientFetch.ts';

const DEFAULT_TIMEOUT_MS = 600_000;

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
  const fetch = options.fetch ?? (await loadPatientFetch());
  return new Client({
    apiKey: options.apiKey,
    baseURL: options.baseURL,
    timeout: options.timeoutMs ?? DEFAULT_TIMEOUT_MS,
    maxRetries: 0,
    // Else a variable of the environment could have it print what is said in a meeting.
    logLevel: 'warn',
    async fetch(url, init) {
      const response = await fetch(url, init);
      // The client's time-out ends here: a body that it read later could hang for minutes.
      return new Response(await response.arrayBuffer(), response);
    },
  });
}
