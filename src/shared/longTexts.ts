import { randomUUID } from 'node:crypto';

const LONG = 100_000;

/** What JSON would escape, or what takes more than one byte. */
const NOT_PLAIN = /[^ !#-[\]-~]/;

/**
 * Keeps long plain texts, such as a window's sound in base64, out of the JSON that they travel in. A
 * JSON text of megabytes holds up the whole program for tens of milliseconds. So a mark stands for
 * each of them until the JSON becomes bytes.
 */
export interface LongTexts {
  /** A long text's mark; any other text as it is. */
  shorten(text: string): string;
  /** The JSON with the texts in place of their marks; as it is when there are none. */
  restore(json: string): string | Buffer<ArrayBuffer>;
  /** Restores what it sends, for clients that make their JSON themselves. */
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

/** The value in JSON, as bytes when long texts are in it, with `end` behind it. */
export function toJson(value: unknown, end = ''): string | Buffer<ArrayBuffer> {
  const long = createLongTexts();
  const json = JSON.stringify(value, (_key, field: unknown) =>
    typeof field === 'string' ? long.shorten(field) : field,
  );
  return long.restore(json + end);
}
