/**
 * Reads the headers of a window's audio and screen frame for telemetry. It never reads samples or
 * pixels, and returns undefined for a header it can't read, rather than guessing.
 */

const WAV_HEADER_BYTES = 44;
/** Long enough for the header, and a whole number of base64 groups. */
const WAV_HEADER_BASE64 = 88;

interface WavMeta {
  readonly audioBytes: number;
  readonly audioDurationMs: number;
}

/** Reads the simple layout that the page writes, with the samples right after the header. */
export function decodeWavMeta(audioWavBase64: string | undefined): WavMeta | undefined {
  const header = Buffer.from((audioWavBase64 ?? '').slice(0, WAV_HEADER_BASE64), 'base64');
  if (header.length < WAV_HEADER_BYTES) return undefined;
  const isWav = header.toString('latin1', 0, 4) + header.toString('latin1', 8, 12) === 'RIFFWAVE';
  const bytesPerSecond = header.readUInt32LE(28);
  if (!isWav || bytesPerSecond === 0) return undefined;
  const audioBytes = header.readUInt32LE(40);
  return { audioBytes, audioDurationMs: Math.round((audioBytes / bytesPerSecond) * 1000) };
}

interface JpegMeta {
  readonly frameWidth: number;
  readonly frameHeight: number;
}

/** Goes from segment to segment, since a preview in an earlier segment has its own frame header. */
export function decodeJpegMeta(jpeg: Buffer): JpegMeta | undefined {
  if (jpeg.length < 4 || jpeg.readUInt16BE(0) !== 0xffd8) return undefined;
  let at = 2;
  while (at + 1 < jpeg.length) {
    if (jpeg[at] !== 0xff) return undefined;
    while (jpeg[at] === 0xff) at += 1;
    const marker = jpeg[at];
    at += 1;
    if (marker === undefined || marker === START_OF_SCAN) return undefined;
    if (hasNoLength(marker)) continue;
    if (at + 2 > jpeg.length) return undefined;
    const length = jpeg.readUInt16BE(at);
    if (length < 2) return undefined;
    if (isStartOfFrame(marker)) {
      if (at + 7 >= jpeg.length) return undefined;
      const [frameHeight, frameWidth] = [jpeg.readUInt16BE(at + 3), jpeg.readUInt16BE(at + 5)];
      return frameWidth > 0 && frameHeight > 0 ? { frameWidth, frameHeight } : undefined;
    }
    at += length;
  }
  return undefined;
}

const START_OF_SCAN = 0xda;

function hasNoLength(marker: number): boolean {
  return marker === 0x01 || (marker >= 0xd0 && marker <= 0xd9);
}

function isStartOfFrame(marker: number): boolean {
  return marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
}
