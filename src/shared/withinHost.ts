export type FetchFn = typeof globalThis.fetch;

const MAX_REDIRECTS = 5;

/**
 * Wraps `fetch` so that it follows redirects only within the same host. Otherwise custom headers with
 * keys, and the body, would be sent on to any other host. A redirect that isn't followed is returned as
 * the reply.
 */
export function withinHost(fetchFn: FetchFn): FetchFn {
  return async (address, options) => {
    const isRequest = address instanceof Request;
    const init = isRequest ? { ...(await partsOf(address)), ...options } : options;
    let url = isRequest ? address.url : address.toString();
    for (let redirects = 0; ; redirects += 1) {
      const reply = await fetchFn(url, { ...init, redirect: 'manual' });
      const isPlain = init?.method === undefined || init.method === 'GET';
      // The other codes would turn the request into a GET without a body.
      const isFollowed = (isPlain ? [301, 302, 303, 307, 308] : [307, 308]).includes(reply.status);
      const location = isFollowed && reply.headers.get('location');
      if (!location || redirects === MAX_REDIRECTS) return reply;
      const [here, next] = [new URL(url), new URL(location, url)];
      const isSafe = next.protocol === 'https:' || next.protocol === here.protocol;
      if (next.host !== here.host || !isSafe) return reply;
      await reply.body?.cancel();
      url = next.href;
    }
  };
}

/** Reads the body as bytes, so that it can be sent again. */
async function partsOf(request: Request): Promise<RequestInit> {
  const { method, headers, signal } = request;
  return { method, headers, signal, ...(request.body && { body: await request.arrayBuffer() }) };
}
