/** How many words in a row count as a quotation. The name of a model has up to seven. */
const PASSAGE = 8;

/** Chinese and Japanese have no spaces between words, so each character counts as one. */
const UNSPACED = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]`;
/** A word, or an escape sequence, which may be directly before a word. */
const PIECE = new RegExp(
  String.raw`\\+(?:u[\da-f]{4}|.)|${UNSPACED}|(?:(?!${UNSPACED})[\p{L}\p{N}])+`,
  'giu',
);
const MEDIA = /(?<![A-Za-z0-9+/])[A-Za-z0-9+/]{1000,}/g;

/** Returns a failure's text with everything masked that it quotes from what was sent. */
export function maskPassages(refusal: string, sent: string): string {
  const text = unescaped(refusal);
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
    .replace(/\*{3}(?:[ ,.]*\*{3})+/g, '***');
}

const wordsIn = (text: string): string[] => (text.match(PIECE) ?? []).filter(isWord);
const isWord = (piece: string): boolean => !piece.startsWith('\\');

/** Many gateways write all characters outside ASCII as escape sequences, such as `\u00fc`. */
const unescaped = (text: string): string =>
  text.replace(/(?<!\\)\\+u((?!00[0-7])[\da-f]{4})/gi, (_escape, code: string) =>
    String.fromCharCode(parseInt(code, 16)),
  );
