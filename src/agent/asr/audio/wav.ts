import type { PcmAudio } from '../../../shared/encodeWav.ts';
import type { DecodedWav } from '../types.ts';

const CANONICAL_HEADER_BYTES = 44;

/** Returns a view of a window's 16-bit PCM file, or null if it isn't one. */
export function decodeWav(audioWavBase64: string | undefined): DecodedWav | null {
  return audioWavBase64 ? readWav(Buffer.from(audioWavBase64, 'base64')) : null;
}

/** Decodes the bytes of a 16-bit PCM WAV file. Returns null if it isn't one. */
export function readWav(buf: Buffer): DecodedWav | null {
  const tagAt = (position: number): string => buf.toString('latin1', position, position + 4);
  if (buf.length < CANONICAL_HEADER_BYTES) return null;
  if (tagAt(0) !== 'RIFF' || tagAt(8) !== 'WAVE') return null;

  let format = { channels: 0, sampleRate: 0, bitsPerSample: 0 };
  for (let position = 12; position + 8 <= buf.length;) {
    const size = buf.readUInt32LE(position + 4);
    const body = position + 8;
    const tag = tagAt(position);
    if (tag === 'fmt ' && body + 16 <= buf.length) {
      format = {
        channels: buf.readUInt16LE(body + 2),
        sampleRate: buf.readUInt32LE(body + 4),
        bitsPerSample: buf.readUInt16LE(body + 14),
      };
    }
    if (tag === 'data') {
      if (format.bitsPerSample !== 16 || !format.channels || !format.sampleRate) return null;
      const dataLen = Math.min(size, buf.length - body);
      return { buf, dataOffset: body, dataLen, ...format, samples: samplesAt(buf, body, dataLen) };
    }
    position = body + size + (size % 2);
  }
  return null;
}

/** Reading samples through the buffer's own methods is ten times slower. */
export function samplesAt(buf: Buffer, dataOffset: number, dataLen: number): Int16Array {
  const start = buf.byteOffset + dataOffset;
  const length = dataLen >> 1;
  return start % 2 === 0
    ? new Int16Array(buf.buffer, start, length)
    : new Int16Array(buf.buffer.slice(start, start + length * 2));
}

/** Returns the number of complete sample frames. */
export function frameCount({ samples, channels }: PcmAudio): number {
  return Math.floor(samples.length / channels);
}

export function wavSeconds(wav: PcmAudio): number {
  return frameCount(wav) / wav.sampleRate;
}

/** Returns the channel to compare the engineer's with. */
export function farChannel(selfChannel: number): number {
  return selfChannel === 0 ? 1 : 0;
}

/**
 * Returns the root mean square of a channel over a span, in sample units, or 0 if the span is empty.
 */
export function channelRms(
  wav: DecodedWav,
  channel: number,
  startSeconds: number,
  endSeconds: number,
): number {
  return frameRms(wav, channel, ...framesBetween(wav, startSeconds, endSeconds));
}

function framesBetween(
  wav: DecodedWav,
  startSeconds: number,
  endSeconds: number,
): [first: number, end: number] {
  const first = Math.max(0, Math.floor(startSeconds * wav.sampleRate));
  return [first, Math.min(frameCount(wav), Math.ceil(endSeconds * wav.sampleRate))];
}

/**
 * Returns the root mean square of a channel over the frames from `first` up to, but not including,
 * `end`. The audio must contain them all.
 */
export function frameRms(wav: PcmAudio, channel: number, first: number, end: number): number {
  return end > first ? Math.sqrt(frameSquares(wav, channel, first, end) / (end - first)) : 0;
}

/**
 * Returns the sum of the squared samples. Channels are compared by this integer, because a rounded root
 * can miss a ratio that is met exactly.
 */
export function frameSquares(wav: PcmAudio, channel: number, first: number, end: number): number {
  const sums = runningSums(wav)[channel];
  if (!sums || end <= first) return 0;
  const squaresBefore = (frame: number): number => {
    const block = Math.floor(frame / BLOCK);
    return (sums[block] ?? 0) + addSquares(wav, channel, block * BLOCK, frame);
  };
  return squaresBefore(end) - squaresBefore(first);
}

/**
 * Returns whether the engineer's channel is the louder one over the span. A tie goes to the engineer.
 */
export function segmentIsSelf(
  wav: DecodedWav | null,
  selfChannel: number,
  startSeconds: number,
  endSeconds: number,
  margin: number,
): boolean {
  if (!wav || wav.channels < 2) return false;
  const frames = framesBetween(wav, startSeconds, endSeconds);
  const self = frameSquares(wav, selfChannel, ...frames);
  const far = frameSquares(wav, farChannel(selfChannel), ...frames);
  return self > 0 && self >= far * margin ** 2;
}

/** Frames between two running sums. */
const BLOCK = 128;

const summed = new WeakMap<PcmAudio, readonly Float64Array[]>();

/**
 * Returns, for each channel, the sum of its squared samples before each block. This reads a window's
 * audio only once; after that, a span of any length costs a few additions. All sums are integers, so
 * nothing is rounded.
 */
function runningSums(wav: PcmAudio): readonly Float64Array[] {
  const known = summed.get(wav);
  if (known) return known;
  const blocks = Math.floor(frameCount(wav) / BLOCK);
  const sums = Array.from({ length: wav.channels }, (_, channel) => {
    const before = new Float64Array(blocks + 1);
    for (let block = 0, sum = 0; block < blocks; block += 1) {
      sum += addSquares(wav, channel, block * BLOCK, (block + 1) * BLOCK);
      before[block + 1] = sum;
    }
    return before;
  });
  summed.set(wav, sums);
  return sums;
}

function addSquares(wav: PcmAudio, channel: number, first: number, end: number): number {
  const { samples, channels } = wav;
  let sum = 0;
  for (let at = first * channels + channel; at < end * channels; at += channels) {
    const sample = samples[at] ?? 0;
    sum += sample * sample;
  }
  return sum;
}
