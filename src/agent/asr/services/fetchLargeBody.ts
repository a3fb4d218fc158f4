import type { FetchFn } from '../../../shared/http.ts';

/**
 * For requests that carry a window's audio. Given as a text, they are first searched for broken
 * characters, which holds up everything else for as long as all the rest of the window.
 */
export const fetchLargeBody: FetchFn = (url, init) =>
  fetch(url, typeof init?.body === 'string' ? { ...init, body: Buffer.from(init.body) } : init);
