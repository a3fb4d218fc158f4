import { measureChannelHealth } from '../audio/channelHealth.ts';
import { onsetSpeaker } from '../audio/onsetSpeaker.ts';
import { utteranceSpans } from '../audio/utteranceSpans.ts';
import { decodeWav, segmentIsSelf } from '../audio/wav.ts';
import type { AsrUtterance, ChannelHealth, DecodedWav, OnsetVerdict } from '../types.ts';

export interface MeasuredWindow {
  utterances: AsrUtterance[];
  health: ChannelHealth;
  /** One per utterance. */
  onsets: OnsetVerdict[];
  /** The audio, for further measurements. Null if it can't be read. */
  wav: DecodedWav | null;
}

/**
 * Decides from the two channels which lines are the engineer's. The model's own claim is used only if
 * the audio can't be read.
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
    return { utterances: [...utterances], health, onsets, wav };
  }
  const spans = utteranceSpans(wav, utterances, windowStartMs);
  const isZarn = spans.map(({ start, end }) => segmentIsSelf(wav, selfChannel, start, end, margin));
  return {
    utterances: utterances.map((line, index) => ({ ...line, isZarn: isZarn[index] === true })),
    health,
    onsets: spans.map(({ start, end }) => onsetSpeaker(wav, selfChannel, start, end)),
    wav,
  };
}
