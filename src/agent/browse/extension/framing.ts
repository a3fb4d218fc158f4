/**
 * How messages travel: between the browser and its messaging host with their length in front, between
 * the host and the program one a line. Both sides of the host see the same JSON.
 */

/** A screenshot takes a few megabytes. The browser itself sends no longer message than this. */
const MAX_BYTES = 64 * 1024 * 1024;
const LINE_FEED = 10;
const LENGTH_BYTES = 4;

export function encodeNative(message: unknown): Buffer {
  const body = Buffer.from(JSON.stringify(message));
  const length = Buffer.alloc(LENGTH_BYTES);
  length.writeUInt32LE(body.length);
  return Buffer.concat([length, body]);
}

export const encodeLine = (message: unknown): string => `${JSON.stringify(message)}\n`;

/** Each push gives the messages that it completes. It throws at what is malformed or too long. */
export interface MessageDecoder {
  push(bytes: Buffer): unknown[];
}

export class NativeDecoder implements MessageDecoder {
  readonly #waiting = new Bytes();
  #bodyLength: number | undefined;

  push(bytes: Buffer): unknown[] {
    this.#waiting.add(bytes);
    const messages: unknown[] = [];
    for (;;) {
      this.#bodyLength ??= this.#waiting.take(LENGTH_BYTES)?.readUInt32LE();
      if (this.#bodyLength === undefined) return messages;
      if (this.#bodyLength > MAX_BYTES) throw new Error('The message is too long');
      const body = this.#waiting.take(this.#bodyLength);
      if (!body) return messages;
      this.#bodyLength = undefined;
      messages.push(JSON.parse(body.toString()));
    }
  }
}

export class LineDecoder implements MessageDecoder {
  /** Of one line. */
  maxBytes = MAX_BYTES;
  readonly #waiting = new Bytes();

  push(bytes: Buffer): unknown[] {
    const messages: unknown[] = [];
    let start = 0;
    for (;;) {
      const end = bytes.indexOf(LINE_FEED, start);
      this.#waiting.add(bytes.subarray(start, end === -1 ? undefined : end));
      if (this.#waiting.length > this.maxBytes) throw new Error('The line is too long');
      if (end === -1) return messages;
      start = end + 1;
      const line = this.#waiting.take(this.#waiting.length)!.toString();
      if (line.trim() !== '') messages.push(JSON.parse(line));
    }
  }
}

/** Bytes that came in pieces. They are joined once, however many pieces there were. */
class Bytes {
  length = 0;
  #pieces: Buffer[] = [];

  add(bytes: Buffer): void {
    this.#pieces.push(bytes);
    this.length += bytes.length;
  }

  /** The first ones, or none as long as there are too few. */
  take(count: number): Buffer | undefined {
    if (this.length < count) return undefined;
    const all = this.#pieces.length === 1 ? this.#pieces[0]! : Buffer.concat(this.#pieces);
    this.#pieces = [all.subarray(count)];
    this.length -= count;
    return all.subarray(0, count);
  }
}
