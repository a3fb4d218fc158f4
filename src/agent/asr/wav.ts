import type { DecodedWav } from './types.ts';

const CANONICAL_HEADER_BYTES = 44;

/** The view of a window's 16-bit PCM file, or none when it isn't one. */
export function decodeWav(audioWavBase64: string | undefined): DecodedWav | null {
  return audioWavBase64 ? readWav(Buffer.from(audioWavBase64, 'base64')) : null;
}

export function readWav(buf: Buffer): DecodedWav | null {
  const tagAt = (position: number): string => buf.toString('latin1', position, position + 4);
  if (buf.length < CANONICAL_HEADER_BYTES || tagAt(0) !== 'RIFF' || tagAt(8) !== 'WAVE')
    return null;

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
      const readable = format.bitsPerSample === 16 && format.channels > 0 && format.sampleRate > 0;
      const dataLen = Math.min(size, buf.length - body);
      return readable ? { buf, dataOffset: body, dataLen, ...format } : null;
    }
    position = body + size + (size % 2);
  }
  return null;
}

/** Whole sample frames that are there. */
export function frameCount({ dataLen, channels }: DecodedWav): number {
  return Math.floor(dataLen / (channels * 2));
}

export function wavSeconds(wav: DecodedWav): number {
  return frameCount(wav) / wav.sampleRate;
}

/** All samples, interleaved; a view of the file's bytes wherever they are aligned. */
export function wavSamples({ buf, dataOffset, dataLen }: DecodedWav): Int16Array {
  const start = buf.byteOffset + dataOffset;
  const length = dataLen >> 1;
  return start % 2 === 0
    ? new Int16Array(buf.buffer, start, length)
    : new Int16Array(buf.buffer.slice(start, start + length * 2));
}

/** The channel that the engineer's is compared with. */
export function farChannel(selfChannel: number): number {
  return selfChannel === 0 ? 1 : 0;
}

/** Root mean square of a channel over a span, in sample units; 0 where there is nothing. */
export function channelRms(
  wav: DecodedWav,
  channel: number,
  startSeconds: number,
  endSeconds: number,
): number {
  if (channel < 0 || channel >= wav.channels) return 0;
  const first = Math.max(0, Math.floor(startSeconds * wav.sampleRate));
  const end = Math.min(frameCount(wav), Math.ceil(endSeconds * wav.sampleRate));
  if (end <= first) return 0;
  const samples = wavSamples(wav);
  let sum = 0;
  for (let at = first * wav.channels + channel; at < end * wav.channels; at += wav.channels) {
    const sample = samples[at] ?? 0;
    sum += sample * sample;
  }
  return Math.sqrt(sum / (end - first));
}

/** Whether the engineer's channel is the louder one over the span. A tie is the engineer's. */
export function segmentIsSelf(
  wav: DecodedWav | null,
  selfChannel: number,
  startSeconds: number,
  endSeconds: number,
  margin: number,
): boolean {
  if (!wav || wav.channels < 2) return false;
  const self = channelRms(wav, selfChannel, startSeconds, endSeconds);
  const far = channelRms(wav, farChannel(selfChannel), startSeconds, endSeconds);
  return self > 0 && self >= far * margin;
}
