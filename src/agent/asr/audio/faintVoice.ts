import type { PcmAudio } from '../../../shared/encodeWav.ts';
import { percentile } from '../../../shared/figures.ts';
import type { DecodedWav } from '../types.ts';
import { SILENCE_FLOOR } from './channelHealth.ts';
import { highPass } from './highPass.ts';
import { isQuieterThan, MIN_VOICED_FRAMES, VOICED_FLOOR, wholeTenths } from './voicedFrames.ts';
import { frameCount } from './wav.ts';

/** Contains the pitch of every voice, and little of most noises. */
const BAND_RATE = 4000;

const LOWEST_PITCH_HZ = 70;
const HIGHEST_PITCH_HZ = 400;

/** Most vowels are stronger above this than any other quiet noise that has a pitch. */
const VOWELS_HZ = 400;

/** How far around a sound to look for vowels. */
const NEARBY_TENTHS = 10;

/** A word as short as this may have a single dull vowel, so it can't be told from a knock. */
const SHORT_WORD_TENTHS = 4;

/** Returns whether anybody can be heard, however quietly. A word lasts longer than a knock. */
export function isAnybodyHeard(wav: DecodedWav): boolean {
  if (!isQuieterThan(wav, VOICED_FLOOR)) return true;
  let inARow = 0;
  return faintVoices(wav).some((isHeard) => {
    inARow = isHeard ? inARow + 1 : 0;
    return inARow >= MIN_VOICED_FRAMES;
  });
}

/**
 * Returns, for each tenth of a second, whether a voice can be heard in it, however quiet, on any channel.
 * A voice stands out from the window's own noise. Unlike a breath, most of it repeats at its pitch, and
 * unlike a keyboard or a buzzing phone, it has vowels. This takes some milliseconds.
 */
export function faintVoices(wav: PcmAudio): boolean[] {
  const channels = Array.from({ length: wav.channels }, (_, channel) => voicesOn(wav, channel));
  return (channels[0] ?? []).map((_, tenth) => channels.some((voices) => voices[tenth]));
}

function voicesOn(wav: PcmAudio, channel: number): boolean[] {
  const band = lowBand(wav, channel);
  const { tenths, powers, noise } = measure(band);
  const isPitched = tenths.map((samples, index) => {
    const power = powers[index] ?? 0;
    if (power < SILENCE_FLOOR ** 2 || power < 4 * noise) return false;
    return repeatsAtPitch(samples, band.sampleRate, (power - noise) / 2);
  });
  if (!isPitched.includes(true)) return isPitched;

  const high = measure({ ...band, samples: highPass(band.samples, band.sampleRate, VOWELS_HZ) });
  const brightness = powers.map((power, index) => {
    const above = Math.max(0, (high.powers[index] ?? 0) - high.noise);
    return above / Math.max(1, power - noise - above);
  });
  const sounds = brightness.flatMap((bright, tenth): Sound[] => {
    const isWhole = isPitched[tenth - 1] === true && isPitched[tenth + 1] === true;
    return isPitched[tenth] ? [{ tenth, bright, isWhole }] : [];
  });
  return isPitched.map((is, index) => {
    return is && hasVowels(sounds.filter(({ tenth }) => Math.abs(tenth - index) <= NEARBY_TENTHS));
  });
}

/** A tenth of a second with a pitch. */
interface Sound {
  readonly tenth: number;
  /** Its power above `VOWELS_HZ`, relative to that below. */
  readonly bright: number;
  /** Whether the sound neither starts nor ends here. */
  readonly isWhole: boolean;
}

/**
 * Typing and steps are dull, and a motor always sounds the same. Speech in eleven languages passes, also
 * over a telephone.
 */
function hasVowels(sounds: readonly Sound[]): boolean {
  if (sounds.length <= SHORT_WORD_TENTHS) return true;
  const mean = sounds.reduce((sum, { bright }) => sum + bright, 0) / sounds.length;
  const whole = sounds.flatMap(({ bright, isWhole }) => (isWhole ? bright : []));
  const isSteady = whole.length >= 3 && Math.max(...whole) < 1.1 * Math.min(...whole) + 0.01;
  return mean >= 0.02 && !isSteady;
}

function measure(band: PcmAudio) {
  const tenths = wholeTenths(band, 0, frameCount(band)).map(([first, end]) =>
    band.samples.subarray(first, end),
  );
  const powers = tenths.map((samples) => similarity(samples, 0));
  // People pause, if only to breathe.
  return { tenths, powers, noise: percentile(powers, 0.1) };
}

/** A rumble resembles itself for a while. A voice does so again after its waves have turned. */
function repeatsAtPitch(samples: Int16Array, sampleRate: number, atLeast: number): boolean {
  const shortest = sampleRate / HIGHEST_PITCH_HZ;
  let hasTurned = false;
  for (let lag = 1; lag <= sampleRate / LOWEST_PITCH_HZ; lag += 1) {
    const alike = similarity(samples, lag);
    hasTurned ||= alike <= 0;
    if (hasTurned && lag >= shortest && alike > atLeast) return true;
  }
  return false;
}

/** Returns the mean product of each sample and the one `lag` samples later. */
function similarity(samples: Int16Array, lag: number): number {
  let sum = 0;
  for (let at = lag; at < samples.length; at += 1) {
    sum += (samples[at] ?? 0) * (samples[at - lag] ?? 0);
  }
  return samples.length > lag ? sum / (samples.length - lag) : 0;
}

/** Returns one channel at a lower rate. */
function lowBand({ samples, sampleRate, channels }: PcmAudio, channel: number): PcmAudio {
  const step = Math.max(1, Math.round(sampleRate / BAND_RATE));
  const band = new Int16Array(Math.floor(samples.length / channels / step));
  for (let at = 0, from = channel; at < band.length; at += 1) {
    let sum = 0;
    for (const end = from + step * channels; from < end; from += channels)
      sum += samples[from] ?? 0;
    band[at] = Math.round(sum / step);
  }
  return { samples: band, sampleRate: sampleRate / step, channels: 1 };
}
