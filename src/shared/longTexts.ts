import { randomUUID } from 'node:crypto';

import { withWholeCharacters } from './text.ts';

const LONG = 100_000;

/** Characters that JSON would escape, or that take more than one byte. */
const NOT_PLAIN = /[^ !#-[\]-~]/;

/**
 * Keeps long plain strings, such as a window's audio in base64, out of the JSON that contains them. A
 * JSON string of several megabytes blocks the whole program for tens of milliseconds, so each is
 * replaced by a placeholder until the JSON is turned into bytes.
 */
export interface LongTexts {
  /** Returns the placeholder of a long string. Any other string is returned unchanged. */
  shorten(text: string): string;
  /** Returns the JSON with the strings restored. Unchanged if it has no placeholders. */
  restore(json: string): string | Buffer<ArrayBuffer>;
  /** Restores what it sends, for clients that create their own JSON. */
  readonly fetch: typeof globalThis.fetch;
}

export function createLongTexts(): LongTexts {
  const texts: Buffer[] = [];
  const mark = randomUUID();
  const restore: LongTexts['restore'] = (json) => {
    if (texts.length === 0) return json;
    const pieces = json.split(new RegExp(`${mark}:(\\d+):`));
    return Buffer.concat(
      pieces.map((piece, index) => (index % 2 === 1 && texts[Number(piece)]) || Buffer.from(piece)),
    );
  };
  return {
    restore,
    fetch: (url, init) =>
      fetch(url, typeof init?.body === 'string' ? { ...init, body: restore(init.body) } : init),
    shorten(text) {
      if (text.length < LONG || NOT_PLAIN.test(text)) return text;
      return `${mark}:${texts.push(Buffer.from(text, 'latin1')) - 1}:`;
    },
  };
}

/**
 * Returns the value as JSON followed by `end`, as bytes if it contains long strings. Half characters are
 * replaced.
 */
export function toJson(value: unknown, end = ''): string | Buffer<ArrayBuffer> {
  const long = createLongTexts();
  const json = JSON.stringify(value, (_key, field: unknown) =>
    typeof field === 'string' ? long.shorten(field) : field,
  );
  return long.restore(withWholeCharacters(json) + end);
}
