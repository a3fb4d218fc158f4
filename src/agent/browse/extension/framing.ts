/**
 * How messages are framed: with a length prefix between the browser and its messaging host, and as one
 * line each between the host and the program. Both sides of the host see the same JSON.
 */

/** A screenshot takes a few megabytes. The browser itself never sends a longer message than this. */
const MAX_BYTES = 64 * 1024 * 1024;
const LINE_FEED = 10;
const SPACE = 32;
const LENGTH_BYTES = 4;

/**
 * A message's JSON, in the pieces in which it arrived. Code that only passes it on doesn't need to join
 * them.
 */
export type Pieces = readonly Buffer[];

export const readMessage = (pieces: Pieces): unknown =>
  JSON.parse(Buffer.concat(pieces).toString()) as unknown;

/** Returns the length prefix of a message for the browser. */
export function nativeLength(length: number): Buffer {
  const bytes = Buffer.alloc(LENGTH_BYTES);
  bytes.writeUInt32LE(length);
  return bytes;
}

export function encodeNative(message: unknown): Buffer {
  const body = Buffer.from(JSON.stringify(message));
  return Buffer.concat([nativeLength(body.length), body]);
}

export const encodeLine = (message: unknown): string => `${JSON.stringify(message)}\n`;

/** Each push returns the messages that it completes. Throws if one is too long. */
export interface FrameDecoder {
  push(bytes: Buffer): Pieces[];
}

export class NativeDecoder implements FrameDecoder {
  readonly #waiting = new Bytes();
  #bodyLength: number | undefined;

  push(bytes: Buffer): Pieces[] {
    this.#waiting.add(bytes);
    const messages: Pieces[] = [];
    for (;;) {
      const head = this.#bodyLength === undefined && this.#waiting.take(LENGTH_BYTES);
      if (head) this.#bodyLength = Buffer.concat(head).readUInt32LE();
      if (this.#bodyLength === undefined) return messages;
      if (this.#bodyLength > MAX_BYTES) throw new Error('The message is too long');
      const body = this.#waiting.take(this.#bodyLength);
      if (!body) return messages;
      this.#bodyLength = undefined;
      messages.push(body);
    }
  }
}

/** Skips empty lines. */
export class LineDecoder implements FrameDecoder {
  /** The longest line that is accepted. */
  maxBytes = MAX_BYTES;
  readonly #waiting = new Bytes();

  push(bytes: Buffer): Pieces[] {
    const lines: Pieces[] = [];
    let start = 0;
    for (;;) {
      const end = bytes.indexOf(LINE_FEED, start);
      this.#waiting.add(bytes.subarray(start, end === -1 ? undefined : end));
      if (this.#waiting.length > this.maxBytes) throw new Error('The line is too long');
      if (end === -1) return lines;
      start = end + 1;
      const line = this.#waiting.take(this.#waiting.length)!;
      if (line.some((piece) => piece.some((byte) => byte > SPACE))) lines.push(line);
    }
  }
}

/** Bytes that arrive in pieces of one size and are taken out in another. */
class Bytes {
  length = 0;
  #pieces: Buffer[] = [];

  add(bytes: Buffer): void {
    if (bytes.length > 0) this.#pieces.push(bytes);
    this.length += bytes.length;
  }

  /** Returns the first `count` bytes, or undefined if there aren't enough yet. */
  take(count: number): Buffer[] | undefined {
    if (this.length < count) return undefined;
    this.length -= count;
    const chunks: Buffer[] = [];
    for (let left = count; left > 0;) {
      const piece = this.#pieces.shift()!;
      chunks.push(piece.subarray(0, left));
      if (piece.length > left) this.#pieces.unshift(piece.subarray(left));
      left -= Math.min(left, piece.length);
    }
    return chunks;
  }
}
