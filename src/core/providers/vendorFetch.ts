import type { Dispatcher, RequestInfo, RequestInit } from 'undici';

import type { FetchFn } from '../../shared/http.ts';
import { discreetFetch } from './discreetFetch.ts';

/** How long a vendor's client waits for an answer, unless told otherwise. */
export const VENDOR_TIMEOUT_MS = 600_000;

/**
 * What vendors' clients fetch with. A client's own time-out is the only one, and it holds until the
 * whole answer is there. What isn't the API's JSON comes as a failure, whatever status it had.
 */
export async function loadVendorFetch(ownFetch?: FetchFn): Promise<FetchFn> {
  const fetch = discreetFetch(ownFetch ?? (await loadPatientFetch()));
  return async (url, init) => {
    const reply = await fetch(url, init);
    // Clients stop their time-out with the headers: a body that they read later could hang for minutes.
    const body = await reply.arrayBuffer();
    return new Response(body, {
      status: reply.ok && !isJsonObject(body) ? PROXY_WANTS_SIGN_IN : reply.status,
      headers: reply.headers,
    });
  };
}

/** A VPN or a hotel's network answers with a page of its own and a good status. */
const PROXY_WANTS_SIGN_IN = 407;

function isJsonObject(body: ArrayBuffer): boolean {
  const start = new TextDecoder().decode(body.slice(0, 100));
  return start.trimStart().startsWith('{');
}

/** One pool of connections for all clients. */
let dispatcher: Dispatcher | undefined;

/**
 * The built-in fetch gives up on a response's headers after five minutes, whatever time-out a client
 * has; a model on the person's own machine may need longer.
 */
export async function loadPatientFetch(): Promise<FetchFn> {
  const { Agent, fetch } = await import('undici');
  const pool = (dispatcher ??= new Agent({ headersTimeout: 0 }));
  const patient = (url: RequestInfo, init?: RequestInit) =>
    fetch(url, { ...init, dispatcher: pool });
  // The same standard interfaces, typed by the library.
  return patient as unknown as FetchFn;
}
