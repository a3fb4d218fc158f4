import type { DecodedWav } from './types.ts';
import { frameCount } from './wav.ts';

const FRAME_SECONDS = 0.1;

/** RMS in sample units from which 100 ms hold speech rather than room noise. */
export const VOICED_FLOOR = 250;

/** Fewer voiced frames are no evidence of who spoke. */
export const MIN_VOICED_FRAMES = 3;

/** Samples of one channel in 100 ms. */
export function samplesPerFrame({ sampleRate }: DecodedWav): number {
  return Math.floor(sampleRate * FRAME_SECONDS);
}

/** Seconds of the window in which anybody can be heard, on whichever channel. */
export function voicedSecondsOf(wav: DecodedWav | null): number {
  const length = wav ? samplesPerFrame(wav) : 0;
  if (!wav || length === 0) return 0;
  let voiced = 0;
  for (let first = 0; first + length <= frameCount(wav); first += length) {
    if (loudestRms(wav, first, first + length) >= VOICED_FLOOR) voiced += 1;
  }
  return voiced * FRAME_SECONDS;
}

/** The RMS of whichever channel is the louder one at each instant. */
function loudestRms({ samples, channels }: DecodedWav, first: number, end: number): number {
  let sum = 0;
  for (let frame = first * channels; frame < end * channels; frame += channels) {
    let loudest = 0;
    for (let at = frame; at < frame + channels; at += 1) {
      loudest = Math.max(loudest, (samples[at] ?? 0) ** 2);
    }
    sum += loudest;
  }
  return Math.sqrt(sum / (end - first));
}
