import type { PcmAudio } from '../../../shared/encodeWav.ts';
import type { DecodedWav } from '../types.ts';
import { frameCount, frameRms } from './wav.ts';

const FRAME_SECONDS = 0.1;

/** 100 ms of audio with at least this RMS (in sample units) contain speech, not room noise. */
export const VOICED_FLOOR = 250;

/** Fewer voiced frames than this are no evidence of who spoke. */
export const MIN_VOICED_FRAMES = 3;

/** Returns the start and end of each whole tenth of a second between two sample frames. */
export function wholeTenths(
  { sampleRate }: PcmAudio,
  first: number,
  end: number,
): [first: number, end: number][] {
  const length = Math.floor(sampleRate * FRAME_SECONDS);
  const count = length > 0 && end > first ? Math.floor((end - first) / length) : 0;
  return Array.from({ length: count }, (_, index) => {
    const start = first + index * length;
    return [start, start + length];
  });
}

/** Returns, for each tenth of a second, whether somebody is clearly heard, on any channel. */
export function loudVoices(wav: DecodedWav): boolean[] {
  return wholeTenths(wav, 0, frameCount(wav)).map(([first, end]) => isVoiced(wav, first, end));
}

/** Returns whether no tenth of a second is as loud as this on any channel. */
export function isQuieterThan(wav: DecodedWav, rms: number): boolean {
  return wholeTenths(wav, 0, frameCount(wav)).every(
    ([first, end]) => loudestRms(wav, first, end) < rms,
  );
}

/**
 * Uses whichever channel is louder at each instant. That level lies between the loudest channel and the
 * sum of them all, so the samples of hardly any frame have to be read again.
 */
function isVoiced(wav: DecodedWav, first: number, end: number): boolean {
  const levels = Array.from({ length: wav.channels }, (_, at) => frameRms(wav, at, first, end));
  if (Math.max(...levels) >= VOICED_FLOOR) return true;
  return Math.hypot(...levels) >= VOICED_FLOOR && loudestRms(wav, first, end) >= VOICED_FLOOR;
}

function loudestRms({ samples, channels }: DecodedWav, first: number, end: number): number {
  let sum = 0;
  for (let at = first * channels; at < end * channels;) {
    let loudest = 0;
    for (const next = at + channels; at < next; at += 1) {
      loudest = Math.max(loudest, Math.abs(samples[at] ?? 0));
    }
    sum += loudest * loudest;
  }
  return Math.sqrt(sum / (end - first));
}
