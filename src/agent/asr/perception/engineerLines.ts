import { measureChannelHealth } from '../audio/channelHealth.ts';
import { onsetSpeaker } from '../audio/onsetSpeaker.ts';
import { utteranceSpans } from '../audio/utteranceSpans.ts';
import { voicedSecondsOf } from '../audio/voicedFrames.ts';
import { decodeWav, segmentIsSelf } from '../audio/wav.ts';
import type { AsrUtterance, ChannelHealth, DecodedWav, OnsetVerdict } from '../types.ts';

export interface MeasuredWindow {
  utterances: AsrUtterance[];
  health: ChannelHealth;
  /** One for each utterance. */
  onsets: OnsetVerdict[];
  /** None where nothing could be measured. */
  voicedSeconds: number | null;
  /** The audio, for whoever measures on. */
  wav: DecodedWav | null;
}

/**
 * Which lines are the engineer's, as the two channels say. The model's own word stands only where the
 * audio can't be read.
 */
export function measureIsZarn(
  utterances: readonly AsrUtterance[],
  audioWavBase64: string,
  windowStartMs: number,
  selfChannel: number,
  margin: number,
): MeasuredWindow {
  const wav = decodeWav(audioWavBase64);
  const health = measureChannelHealth(wav, selfChannel);
  if (!wav) {
    const onsets = utterances.map(() => 'unknown' as const);
    return { utterances: [...utterances], health, onsets, voicedSeconds: null, wav };
  }
  const spans = utteranceSpans(wav, utterances, windowStartMs);
  const isZarn = spans.map(({ start, end }) => segmentIsSelf(wav, selfChannel, start, end, margin));
  return {
    utterances: utterances.map((line, index) => ({ ...line, isZarn: isZarn[index] === true })),
    health,
    onsets: spans.map(({ start, end }) => onsetSpeaker(wav, selfChannel, start, end)),
    voicedSeconds: voicedSecondsOf(wav),
    wav,
  };
}
