import type { CorpusFrame } from '../../data/recording/corpusBundle.ts';
import { encodeWav, type PcmAudio, WAV_HEADER_BYTES } from '../../shared/encodeWav.ts';

/** Part of a recording, in the form in which the live path would receive it. */
interface StereoWindow {
  readonly wav: PcmAudio;
  /** The same audio as a file. */
  readonly wavBuffer: Buffer;
  /** From the start of the recording. */
  readonly startMs: number;
  readonly durationMs: number;
}

/**
 * Splits a recording into consecutive windows of equal length; the last one may be shorter. Keeps all
 * channels, because they distinguish the engineer from the others.
 */
export function sliceStereoWindows(audio: PcmAudio, windowMs: number): StereoWindow[] {
  const { samples, sampleRate, channels } = audio;
  const length = Math.max(1, Math.round((windowMs / 1000) * sampleRate));
  const frames = Math.floor(samples.length / channels);
  return Array.from({ length: Math.ceil(frames / length) }, (_, index) => {
    const start = index * length;
    const end = Math.min(start + length, frames);
    const part = samples.subarray(start * channels, end * channels);
    const wavBuffer = encodeWav({ ...audio, samples: part });
    const { buffer, byteOffset } = wavBuffer;
    return {
      wav: {
        ...audio,
        samples: new Int16Array(buffer, byteOffset + WAV_HEADER_BYTES, part.length),
      },
      wavBuffer,
      startMs: Math.round((start / sampleRate) * 1000),
      durationMs: ((end - start) / sampleRate) * 1000,
    };
  });
}

/**
 * Returns the number of the frame that was on the screen at that time, or undefined before the first
 * one.
 */
export function nearestFrameSeq(frames: readonly CorpusFrame[], atMs: number): number | undefined {
  let latest: CorpusFrame | undefined;
  for (const frame of frames) {
    if (frame.tsMs <= atMs && (!latest || frame.tsMs > latest.tsMs)) latest = frame;
  }
  return latest?.seq;
}
