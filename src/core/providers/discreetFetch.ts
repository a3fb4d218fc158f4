import { type FetchFn, readBody } from '../../shared/http.ts';
import { parseJson } from '../../shared/input.ts';
import { cutText, withWholeCharacters } from '../../shared/text.ts';
import { withinHost } from '../../shared/withinHost.ts';
import { maskPassages } from './maskPassages.ts';

/** Far more than is ever shown. */
const MAX_REFUSAL = 50_000;

/**
 * Wraps `fetch` for requests to a vendor that contain its key. No other host receives any of it. If the
 * vendor, or a gateway in front of it, refuses a request, its answer may quote that request and is
 * logged, so quotations are masked. A gateway may refuse with a successful status, so anything but a
 * JSON object counts as a refusal. Answers are read completely first, with a size limit, because
 * vendors' clients would keep reading an endless one until memory runs out.
 */
export function discreetFetch(fetchFn: FetchFn): FetchFn {
  return withinHost(async (address, init) => {
    const request =
      typeof init?.body === 'string' ? { ...init, body: withWholeCharacters(init.body) } : init;
    const reply = await fetchFn(address, request);
    const { ok, status, headers } = reply;
    if (!reply.body) return reply;
    const answer = await readBody(reply);
    if (ok && answer.toString().trimStart().startsWith('{')) {
      // Some proxies end an answer properly although the vendor's connection to them broke.
      if (parseJson(answer.toString()) === undefined) {
        throw new Error('connection closed in the middle of the answer');
      }
      return new Response(answer, { status, headers });
    }
    const refusal = cutText(answer.toString(), MAX_REFUSAL);
    const masked = maskPassages(refusal, textOf(init?.body));
    return new Response(masked, { status, headers });
  });
}

function textOf(body: unknown): string {
  if (typeof body === 'string') return body;
  const isBytes = body instanceof Uint8Array || body instanceof ArrayBuffer;
  return isBytes ? new TextDecoder().decode(body) : '';
}
