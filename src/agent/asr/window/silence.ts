import type { Env } from '../../../shared/env.ts';
import { measureChannelHealth, SILENCE_FLOOR } from '../audio/channelHealth.ts';
import { isAnybodyHeard } from '../audio/faintVoice.ts';
import { isQuieterThan, VOICED_FLOOR, wholeTenths } from '../audio/voicedFrames.ts';
import { decodeWav, frameCount, frameRms } from '../audio/wav.ts';
import { resolveSelfChannel } from '../services/asrSettings.ts';
import type { AsrService } from '../types.ts';

/** Also the only channel of a recording from a room. */
const FAR_END = 0;

/**
 * Returns whether nobody can be heard, so that a model would be paid for nothing. The fused path drops
 * all lines of a window without a voice, while the others keep whatever the model hears. Audio that can't
 * be read isn't silent.
 */
export function isSilentAudio(audioWavBase64: string, isFused: boolean): boolean {
  const wav = decodeWav(audioWavBase64);
  if (!wav) return false;
  return isFused ? !isAnybodyHeard(wav) : isQuieterThan(wav, SILENCE_FLOOR);
}

/**
 * Returns whether nobody can have asked the engineer anything. The far end may be barely audible, but
 * the microphone always picks up the noise of the room.
 */
export function isNobodyAsking(audioWavBase64: string): boolean {
  const wav = decodeWav(audioWavBase64);
  if (!wav || !isQuieterThan(wav, VOICED_FLOOR)) return false;
  return wholeTenths(wav, 0, frameCount(wav)).every(
    ([first, end]) => frameRms(wav, FAR_END, first, end) < SILENCE_FLOOR,
  );
}

/** Answers silent windows without a model. They are reported and recorded like all others. */
export function createSilenceService(env: Env = process.env): AsrService {
  return {
    modelLabel: 'none',
    channels: 'stereo',
    transcribeWindow: async ({ audioWavBase64 }) => ({
      utterances: [],
      estimatedCostUsd: 0,
      // Shows whether the engineer's microphone is dead.
      channelHealth: measureChannelHealth(decodeWav(audioWavBase64), resolveSelfChannel(env)),
    }),
  };
}
