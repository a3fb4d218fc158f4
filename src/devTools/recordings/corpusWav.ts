import { open } from 'node:fs/promises';

import { samplesAt } from '../../agent/asr/audio/wav.ts';
import type { PcmAudio } from '../../shared/encodeWav.ts';

/** Returns the audio of a 16-bit PCM WAV file. Throws an error that says why if it can't. */
export function decodeWav(bytes: Buffer): PcmAudio {
  const { sampleRate, channels, dataStart, dataBytes } = locateSamples(bytes);
  // If a recording was cut off, its header claims too much data, or none at all.
  const length = Math.min(dataBytes, bytes.length - dataStart);
  return { sampleRate, channels, samples: samplesAt(bytes, dataStart, length) };
}

/** Returns how long the file plays. Only reads its beginning. */
export async function wavDurationMs(path: string): Promise<number> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const { buffer, bytesRead } = await file.read(Buffer.alloc(64 * 1024), 0, 64 * 1024, 0);
    const { sampleRate, channels, dataStart, dataBytes } = locateSamples(
      buffer.subarray(0, bytesRead),
    );
    const length = Math.min(dataBytes, size - dataStart);
    return (length / 2 / channels / sampleRate) * 1000;
  } finally {
    await file.close();
  }
}

/** Goes through the chunks, since other programs write more than the two that matter. */
function locateSamples(bytes: Buffer) {
  const tagAt = (at: number) => bytes.toString('latin1', at, at + 4);
  if (bytes.length < 44) throw new Error('WAV too short');
  if (tagAt(0) !== 'RIFF') throw new Error('not a RIFF file');
  if (tagAt(8) !== 'WAVE') throw new Error('not a WAVE file');

  let format = { code: 0, channels: 0, sampleRate: 0, bits: 0 };
  let data: { dataStart: number; dataBytes: number } | undefined;
  for (let at = 12; at + 8 <= bytes.length;) {
    const size = bytes.readUInt32LE(at + 4);
    const body = at + 8;
    if (tagAt(at) === 'fmt ') {
      format = {
        code: bytes.readUInt16LE(body),
        channels: bytes.readUInt16LE(body + 2),
        sampleRate: bytes.readUInt32LE(body + 4),
        bits: bytes.readUInt16LE(body + 14),
      };
    }
    if (tagAt(at) === 'data') data = { dataStart: body, dataBytes: size };
    at = body + size + (size % 2);
  }
  const { code, bits, channels, sampleRate } = format;
  if (code !== 1) throw new Error(`unsupported WAV audioFormat ${code} (need PCM=1)`);
  if (bits !== 16) throw new Error(`unsupported bitsPerSample ${bits} (need 16)`);
  if (!data) throw new Error('WAV missing data chunk');
  return { sampleRate, channels, ...data };
}

/** Returns the mean of both channels, which can't clip. A single channel is returned unchanged. */
export function downmixToMono({ samples, channels }: PcmAudio): Int16Array {
  if (channels === 1) return samples;
  if (channels !== 2) throw new Error(`downmix supports 1 or 2 channels, got ${channels}`);
  const mono = new Int16Array(samples.length >> 1);
  for (let frame = 0; frame < mono.length; frame += 1) {
    // Storing the mean as a 16-bit integer rounds it towards zero.
    mono[frame] = ((samples[frame * 2] ?? 0) + (samples[frame * 2 + 1] ?? 0)) / 2;
  }
  return mono;
}

export interface MonoChunk {
  /** From the start of the audio. */
  readonly tsMs: number;
  /** 16-bit samples, little-endian. */
  readonly pcm: Buffer;
}

/** Splits the samples into consecutive chunks of equal length; the last one may be shorter. */
export function chunkMono(samples: Int16Array, sampleRate: number, chunkMs: number): MonoChunk[] {
  const length = Math.max(1, Math.round((sampleRate * chunkMs) / 1000));
  const pcm = Buffer.from(samples.buffer, samples.byteOffset, samples.byteLength);
  return Array.from({ length: Math.ceil(samples.length / length) }, (_, index) => ({
    tsMs: (index * length * 1000) / sampleRate,
    pcm: pcm.subarray(index * length * 2, (index + 1) * length * 2),
  }));
}
