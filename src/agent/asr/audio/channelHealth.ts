import type { ChannelHealth, DecodedWav } from '../types.ts';
import { channelRms, farChannel, wavSeconds } from './wav.ts';

/** A channel whose RMS (in sample units) is no higher than this is dead, not quiet. */
export const SILENCE_FLOOR = 32;

/** Two channels are copies if they differ by no more than this share of the louder one. */
const DUAL_MONO_RATIO = 0.02;

/**
 * Returns whether the window's channels can be distinguished. Without this check, a dead microphone
 * looks like an engineer who said nothing.
 */
export function measureChannelHealth(wav: DecodedWav | null, selfChannel: number): ChannelHealth {
  if (!wav) return { audioChannelHealth: 'undecodable' };
  const seconds = wavSeconds(wav);
  const rmsOf = (channel: number): number => channelRms(wav, channel, 0, seconds);
  const loudest = Math.max(...Array.from({ length: wav.channels }, (_, channel) => rmsOf(channel)));
  const layout = { audioChannels: wav.channels, selfChannelIndex: selfChannel };
  if (wav.channels < 2) {
    return { audioChannelHealth: loudest <= SILENCE_FLOOR ? 'silent' : 'mono', ...layout };
  }

  // Compares integers: with fractions, a ratio of exactly 2% sometimes comes out higher.
  const tenthsOf = (channel: number): number => Math.round(rmsOf(channel) * 10);
  const self = tenthsOf(selfChannel);
  const other = tenthsOf(farChannel(selfChannel));
  const peak = Math.max(self, other);
  const isCopy = peak > 0 && Math.abs(self - other) / peak <= DUAL_MONO_RATIO;
  return {
    audioChannelHealth: loudest <= SILENCE_FLOOR ? 'silent' : isCopy ? 'dual_mono' : 'stereo',
    ...layout,
    selfChannelRms: self / 10,
    otherChannelRms: other / 10,
  };
}
