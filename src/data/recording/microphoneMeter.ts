import { roundTo } from '../../shared/figures.ts';
import { RECORD_FRAME_BYTES, RECORD_SAMPLE_RATE } from './recordingFormat.ts';

/** Ten milliseconds. */
const MIC_FRAME_SAMPLES = 160;
/** Louder frames contain a voice. */
const MIC_VOICED_RMS = 0.012;
/** If the mean is below this, nothing came from the microphone. */
const MIC_SILENCE_RMS = 0.001;

/** Determines from the whole recording whether the engineer's microphone was heard. */
export interface MicrophoneMeter {
  /** Takes both channels as they are recorded. Doesn't count an incomplete last frame. */
  add(samples: Uint8Array): void;
  /**
   * Returns what the page declared, with measurements in place of its guesses. Undefined if there are
   * neither.
   */
  stamp(
    declared: Readonly<Record<string, unknown>> | undefined,
  ): Record<string, unknown> | undefined;
}

export function createMicrophoneMeter(): MicrophoneMeter {
  let frames = 0;
  let voicedFrames = 0;
  let rmsSum = 0;
  return {
    add(samples) {
      const view = new DataView(samples.buffer, samples.byteOffset, samples.byteLength);
      const length = MIC_FRAME_SAMPLES * RECORD_FRAME_BYTES;
      for (let start = 0; start + length <= samples.length; start += length) {
        const rms = microphoneRms(view, start, start + length);
        frames += 1;
        rmsSum += rms;
        if (rms > MIC_VOICED_RMS) voicedFrames += 1;
      }
    },
    stamp(declared) {
      if (frames === 0) return declared && { ...declared };
      const mean = rmsSum / frames;
      const healthy = mean >= MIC_SILENCE_RMS;
      return {
        ...declared,
        healthy,
        fault: healthy ? 'ok' : 'silent',
        measuredRms: roundTo(mean, 6),
        voicedSeconds: roundTo((voicedFrames * MIC_FRAME_SAMPLES) / RECORD_SAMPLE_RATE, 2),
      };
    },
  };
}

/** Returns the RMS of the second channel, where 1 is the maximum. */
function microphoneRms(samples: DataView, start: number, end: number): number {
  let sum = 0;
  for (let at = start + 2; at < end; at += RECORD_FRAME_BYTES) {
    sum += (samples.getInt16(at, true) / 32768) ** 2;
  }
  return Math.sqrt(sum / MIC_FRAME_SAMPLES);
}
