const UNKNOWN_SIZE = [0x01, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff];

type Content = string | number | Uint8Array;

/**
 * The start of a WebM file with a single VP9 track, whose length isn't known yet. The elements are, in
 * this order: the format and its versions; the segment; its unit of time, a millisecond, and who wrote
 * it; the track with its number, id, kind, codec and size.
 */
export function webmHeader(width: number, height: number): Uint8Array {
  return join([
    element(
      0x1a45dfa3,
      element(0x4286, 1),
      element(0x42f7, 1),
      element(0x42f2, 4),
      element(0x42f3, 8),
      element(0x4282, 'webm'),
      element(0x4287, 2),
      element(0x4285, 2),
    ),
    Uint8Array.from([...bytesOf(0x18538067), ...UNKNOWN_SIZE]),
    element(
      0x1549a966,
      element(0x2ad7b1, 1_000_000),
      element(0x4d80, 'Kelvo'),
      element(0x5741, 'Kelvo'),
    ),
    element(
      0x1654ae6b,
      element(
        0xae,
        element(0xd7, 1),
        element(0x73c5, 1),
        element(0x83, 1),
        element(0x86, 'V_VP9'),
        element(0xe0, element(0xb0, width), element(0xba, height)),
      ),
    ),
  ]);
}

/** One picture, and when it is shown. Players find it even if the one before it is missing. */
export function webmPicture(encoded: EncodedVideoChunk, atMs: number): Uint8Array {
  const block = new Uint8Array(4 + encoded.byteLength);
  block.set([0x81, 0, 0, encoded.type === 'key' ? 0x80 : 0]);
  encoded.copyTo(block.subarray(4));
  return element(0x1f43b675, element(0xe7, atMs), element(0xa3, block));
}

function element(id: number, ...contents: Content[]): Uint8Array {
  const content = join(contents.map(bytesOf));
  const size = new DataView(new ArrayBuffer(8));
  size.setUint32(0, 0x01000000);
  size.setUint32(4, content.length);
  return join([bytesOf(id), new Uint8Array(size.buffer), content]);
}

function bytesOf(content: Content): Uint8Array {
  if (typeof content === 'string') return new TextEncoder().encode(content);
  if (typeof content !== 'number') return content;
  const bytes = [content & 0xff];
  for (let rest = Math.floor(content / 256); rest > 0; rest = Math.floor(rest / 256)) {
    bytes.unshift(rest & 0xff);
  }
  return Uint8Array.from(bytes);
}

function join(parts: readonly Uint8Array[]): Uint8Array {
  const whole = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let end = 0;
  for (const part of parts) {
    whole.set(part, end);
    end += part.length;
  }
  return whole;
}
