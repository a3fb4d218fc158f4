import { type FetchFn, withinHost } from '../../shared/withinHost.ts';

/** How many words in a row are a quotation: a model's name has up to seven. */
const PASSAGE = 8;

/** A word, or an escape sequence, which may stand right before one. */
const PIECE = /\\+(?:u[\da-f]{4}|.)|[\p{L}\p{N}]+/giu;
const MEDIA = /[A-Za-z0-9+/]{1000,}/g;

/**
 * For what a model is asked, with the vendor's key: no other host gets any of it. A vendor's refusal, or
 * that of a gateway before it, may quote the request, and its words are logged: what it quotes is masked.
 */
export function discreetFetch(fetchFn: FetchFn): FetchFn {
  return withinHost(async (address, init) => {
    const reply = await fetchFn(address, init);
    const { ok, status, headers } = reply;
    if (ok || !reply.body) return reply;
    const told = maskPassages(await reply.text(), textOf(init?.body));
    return new Response(told, { status, headers });
  });
}

function textOf(body: unknown): string {
  if (typeof body === 'string') return body;
  const isBytes = body instanceof Uint8Array || body instanceof ArrayBuffer;
  return isBytes ? new TextDecoder().decode(body) : '';
}

function maskPassages(text: string, sent: string): string {
  const said = new Set(passagesOf(sent.replace(MEDIA, '')));
  const quoted = new Set<number>();
  passagesOf(text).forEach((passage, first) => {
    if (!said.has(passage)) return;
    for (let word = first; word < first + PASSAGE; word += 1) quoted.add(word);
  });
  let word = -1;
  return text
    .replace(PIECE, (piece) => {
      if (!isWord(piece)) return piece;
      word += 1;
      return quoted.has(word) ? '***' : piece;
    })
    .replace(/\*{3}(?:[ ,.]+\*{3})+/g, '***');
}

/** Every so many words in a row, by the place of the first one. */
function passagesOf(text: string): string[] {
  const words = (text.match(PIECE) ?? []).filter(isWord);
  return words
    .slice(0, 1 - PASSAGE)
    .map((_word, first) => words.slice(first, first + PASSAGE).join(' '));
}

const isWord = (piece: string): boolean => !piece.startsWith('\\');
