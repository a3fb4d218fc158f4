import { type FetchFn, readBody } from '../../shared/http.ts';
import { parseJson } from '../../shared/input.ts';
import { cutText, withWholeCharacters } from '../../shared/text.ts';
import { withinHost } from '../../shared/withinHost.ts';

/** How many words in a row count as a quotation. The name of a model has up to seven. */
const PASSAGE = 8;

/** A word, or an escape sequence, which may be directly before a word. */
const PIECE = /\\+(?:u[\da-f]{4}|.)|[\p{L}\p{N}]+/giu;
/** Far more than is ever shown. */
const MAX_REFUSAL = 50_000;
const MEDIA = /[A-Za-z0-9+/]{1000,}/g;

/**
 * Wraps `fetch` for requests to a vendor that contain its key. No other host receives any of it. If the
 * vendor, or a gateway in front of it, refuses a request, its answer may quote that request and is
 * logged, so quotations are masked. Answers are read completely first, with a size limit, because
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
    if (ok && endsHalfway(answer.toString())) {
      throw new Error('connection closed in the middle of the answer');
    }
    if (ok) return new Response(answer, { status, headers });
    const refusal = cutText(answer.toString(), MAX_REFUSAL);
    const masked = maskPassages(refusal, textOf(init?.body));
    return new Response(masked, { status, headers });
  });
}

/** Some proxies end an answer properly although the vendor's connection to them broke. */
const endsHalfway = (text: string): boolean =>
  text.startsWith('{') && parseJson(text) === undefined;

function textOf(body: unknown): string {
  if (typeof body === 'string') return body;
  const isBytes = body instanceof Uint8Array || body instanceof ArrayBuffer;
  return isBytes ? new TextDecoder().decode(body) : '';
}

function maskPassages(text: string, sent: string): string {
  const words = wordsIn(text);
  const heard = new Set(words);
  const passages = new Set<string>();
  let run: string[] = [];
  for (const word of wordsIn(sent.replace(MEDIA, ''))) {
    run = heard.has(word) ? [...run.slice(1 - PASSAGE), word] : [];
    if (run.length === PASSAGE) passages.add(run.join(' '));
  }
  const quoted = new Set<number>();
  for (let first = 0; first + PASSAGE <= words.length; first += 1) {
    if (!passages.has(words.slice(first, first + PASSAGE).join(' '))) continue;
    for (let word = first; word < first + PASSAGE; word += 1) quoted.add(word);
  }
  let word = -1;
  return text
    .replace(PIECE, (piece) => {
      if (!isWord(piece)) return piece;
      word += 1;
      return quoted.has(word) ? '***' : piece;
    })
    .replace(/\*{3}(?:[ ,.]+\*{3})+/g, '***');
}

const wordsIn = (text: string): string[] => (text.match(PIECE) ?? []).filter(isWord);
const isWord = (piece: string): boolean => !piece.startsWith('\\');
