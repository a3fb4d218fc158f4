export type FetchFn = typeof globalThis.fetch;

const MAX_REDIRECTS = 5;

/**
 * A fetch that follows redirects on the same host only. The plain one would take keys in headers of
 * their own, and what is sent, along to any other. A redirect that isn't followed is the reply.
 */
export function withinHost(fetchFn: FetchFn): FetchFn {
  return async (address, given) => {
    const isRequest = address instanceof Request;
    const init = isRequest ? { ...(await partsOf(address)), ...given } : given;
    let url = isRequest ? address.url : address.toString();
    for (let redirects = 0; ; redirects += 1) {
      const reply = await fetchFn(url, { ...init, redirect: 'manual' });
      const isPlain = init?.method === undefined || init.method === 'GET';
      // The others would turn what is sent into a question without a body.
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

/** With the body as bytes, which can be sent again. */
async function partsOf(request: Request): Promise<RequestInit> {
  const { method, headers, signal } = request;
  return { method, headers, signal, ...(request.body && { body: await request.arrayBuffer() }) };
}
