import type { Dispatcher, RequestInfo, RequestInit } from 'undici';

import type { FetchFn } from '../../shared/http.ts';
import { discreetFetch } from './discreetFetch.ts';

/** How long a vendor's client waits for an answer by default. */
export const VENDOR_TIMEOUT_MS = 600_000;

/**
 * Returns the `fetch` function for vendors' clients. A client's own timeout is the only one, and
 * applies until the whole answer has arrived. Anything that isn't the API's JSON becomes a failure,
 * whatever its status.
 */
export async function loadVendorFetch(ownFetch?: FetchFn): Promise<FetchFn> {
  const fetch = discreetFetch(ownFetch ?? (await loadPatientFetch()));
  return async (url, init) => {
    const reply = await fetch(url, init);
    // Clients stop their timeout when the headers arrive, so reading the body later could hang for
    // minutes.
    const body = await reply.arrayBuffer();
    return new Response(body, {
      status: reply.ok && !isJsonObject(body) ? PROXY_WANTS_SIGN_IN : reply.status,
      headers: reply.headers,
    });
  };
}

/** A VPN or a hotel's network answers with its own page and a successful status. */
const PROXY_WANTS_SIGN_IN = 407;

function isJsonObject(body: ArrayBuffer): boolean {
  const start = new TextDecoder().decode(body.slice(0, 100));
  return start.trimStart().startsWith('{');
}

/** All clients share one connection pool. */
let dispatcher: Dispatcher | undefined;

/**
 * Returns a `fetch` function without the built-in one's limit: that gives up if the headers take more
 * than five minutes, whatever the client's timeout. A model on the user's own machine may need longer.
 */
export async function loadPatientFetch(): Promise<FetchFn> {
  const { Agent, fetch } = await import('undici');
  const pool = (dispatcher ??= new Agent({ headersTimeout: 0 }));
  const patient = (url: RequestInfo, init?: RequestInit) =>
    fetch(url, { ...init, dispatcher: pool });
  // The same standard interfaces, but with the library's types.
  return patient as unknown as FetchFn;
}
