import type { Dispatcher, RequestInfo, RequestInit } from 'undici';

import type { FetchFn } from '../../shared/http.ts';

/** One pool of connections for all clients. */
let dispatcher: Dispatcher | undefined;

/**
 * A fetch for model calls that may take many minutes before their first byte. The built-in one gives
 * up on a response's headers after five, whatever time-out a client has; with this one the client's
 * own time-out is the only one.
 */
export async function loadPatientFetch(): Promise<FetchFn> {
  const { Agent, fetch } = await import('undici');
  const pool = (dispatcher ??= new Agent({ headersTimeout: 0 }));
  const patient = (url: RequestInfo, init?: RequestInit) =>
    fetch(url, { ...init, dispatcher: pool });
  // The same standard interfaces, typed by the library.
  return patient as unknown as FetchFn;
}
