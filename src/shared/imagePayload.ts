import { isAnyArrayBuffer } from 'node:util/types';

interface ImagePayload {
  /** Starts at the root "$", for example `$.items[2].frame`. */
  readonly path: string;
  readonly reason:
    | 'data-uri'
    | 'image-mime'
    | 'image-magic'
    | 'base64-blob'
    | 'binary-node'
    | 'unscannable';
}

/** A longer uninterrupted run of base64 counts as an opaque blob. */
const BASE64_BLOB_MIN_CHARS = 1024;
const MAX_DEPTH = 64;
/** Enough base64 for every signature. Nothing beyond that is ever decoded. */
const HEAD_CHARS = 32;

/**
 * Returns the first place in a request's body that contains image or video data. It examines bytes,
 * never the names of keys, and reveals nothing about the value, so a hit may be logged. Nothing in the
 * program calls this.
 */
export function findImagePayload(value: unknown, path = '$', depth = 0): ImagePayload | null {
  if (value == null) return null;
  // Anything that can't be examined counts as a hit. This also ends the search in a structure that
  // contains itself.
  if (depth > MAX_DEPTH) return { path, reason: 'unscannable' };
  if (typeof value === 'string') {
    const reason = classifyString(value.trim());
    return reason && { path, reason };
  }
  if (typeof value !== 'object') return null;
  if (isBinary(value)) return { path, reason: 'binary-node' };
  const members = Array.isArray(value)
    ? value.map((item: unknown, index) => [`[${index}]`, item] as const)
    : Object.entries(value).map(([key, item]: [string, unknown]) => [`.${key}`, item] as const);
  for (const [step, member] of members) {
    const hit = findImagePayload(member, path + step, depth + 1);
    if (hit) return hit;
  }
  return null;
}

const MEDIA_URI = /^data:\s*(?:image|video)\//i;
/** A sentence that only mentions such an address has no bytes after the comma. */
const EMBEDDED_MEDIA_URI =
  /data:\s*(?:image|video)\/[a-z0-9.+-]+\s*;\s*base64\s*,\s*[a-z0-9+/]{64}/i;
const MEDIA_TYPE = /^(?:image|video)\/[a-z0-9.+-]+$/i;
const BASE64 = /^[A-Za-z0-9+/]+={0,2}$/;
/** Written so that a run of many megabytes doesn't overflow the regular expression's stack. */
const BASE64_RUNS = /[A-Za-z0-9+/]{64}[A-Za-z0-9+/]*={0,2}/g;

function classifyString(text: string): ImagePayload['reason'] | null {
  if (MEDIA_URI.test(text) || EMBEDDED_MEDIA_URI.test(text)) return 'data-uri';
  if (MEDIA_TYPE.test(text)) return 'image-mime';
  const runs = BASE64.test(text) ? [text] : (text.match(BASE64_RUNS) ?? []);
  if (runs.some(sniffBase64Head)) return 'image-magic';
  return runs.some((run) => run.length >= BASE64_BLOB_MIN_CHARS) ? 'base64-blob' : null;
}

function sniffBase64Head(base64: string): boolean {
  const chars = Math.min(HEAD_CHARS, base64.length - (base64.length % 4));
  return chars >= 8 && hasMediaMagic(Buffer.from(base64.slice(0, chars), 'base64'));
}

/**
 * Recognises JPEG, PNG, GIF, BMP and Matroska by their first bytes, and WebP and MP4 by a marker
 * further on.
 */
function hasMediaMagic(bytes: Buffer): boolean {
  if (bytes.length < 4) return false;
  const text = bytes.toString('latin1');
  return (
    ['\xff\xd8\xff', '\x89PNG', 'GIF', 'BM', '\x1a\x45\xdf\xa3'].some((m) => text.startsWith(m)) ||
    (text.startsWith('RIFF') && text.includes('WEBP')) ||
    text.startsWith('ftyp', 4)
  );
}

function isBinary(value: object): boolean {
  return (
    ArrayBuffer.isView(value) ||
    isAnyArrayBuffer(value) ||
    value instanceof Blob ||
    value instanceof FormData ||
    // A stream, whose bytes nobody has seen yet.
    ('pipe' in value && typeof value.pipe === 'function')
  );
}
