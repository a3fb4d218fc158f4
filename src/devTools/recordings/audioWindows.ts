import type { CorpusFrame } from '../../data/recording/corpusBundle.ts';
import { encodeWav, type PcmAudio, WAV_HEADER_BYTES } from '../../shared/encodeWav.ts';

/** A stretch of a recording as the live path would get it. */
export interface StereoWindow {
  readonly wav: PcmAudio;
  /** The same as a file. */
  readonly wavBuffer: Buffer;
  /** From the recording's start. */
  readonly startMs: number;
  readonly durationMs: number;
}

/**
 * Windows of one length, one behind the other; the last one may be shorter. All channels stay: by them
 * the engineer is told from the others.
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

/** The picture that was on the screen then, by its number; none before the first one. */
export function nearestFrameSeq(frames: readonly CorpusFrame[], atMs: number): number | undefined {
  let latest: CorpusFrame | undefined;
  for (const frame of frames) {
    if (frame.tsMs <= atMs && (!latest || frame.tsMs > latest.tsMs)) latest = frame;
  }
  return latest?.seq;
}
