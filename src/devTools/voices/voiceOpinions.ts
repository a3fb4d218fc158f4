import {
  MIN_PRIOR_SPAN_SECONDS,
  VOICEPRINT_ACCEPT_COS,
} from '../../agent/asr/perception/nameHedge.ts';
import { extractChannel } from '../../agent/asr/perception/windowVoices.ts';
import type { VoiceIdentity } from '../../agent/asr/types.ts';
import {
  createSpeakerEmbedder,
  type SpeakerEmbedder,
} from '../../agent/speaker/speakerEmbedder.ts';
import type { VoiceprintStore } from '../../agent/speaker/voiceprintStore.ts';
import type { Recording } from './recording.ts';
import { REPLAY_USER } from './scratchStore.ts';
import type { Span } from './spans.ts';

/** Returns the live path's speaker model. Throws if there is none, since nothing could be replayed. */
export function requireEmbedder(message = 'no embedder'): SpeakerEmbedder {
  const embedder = createSpeakerEmbedder();
  if (!embedder)
    throw new Error(`${message} (set KELVO_TITANET_MODEL to the speaker model's file)`);
  return embedder;
}

/** Returns the others' voice in a span, or null if the span is too short to recognise one. */
export function embedSpan(
  { audio, far }: Pick<Recording, 'audio' | 'far'>,
  { a, b }: Span,
  embedder: SpeakerEmbedder,
): Float32Array | null {
  if ((b - a) / 1000 < MIN_PRIOR_SPAN_SECONDS) return null;
  return embedder.embed(extractChannel(audio, far, a / 1000, b / 1000), audio.sampleRate);
}

/** Returns the known person whose voice is most similar. */
export function identifyVoice(
  store: VoiceprintStore,
  voice: Float32Array | null,
): VoiceIdentity | null {
  return voice && store.identify(REPLAY_USER, voice);
}

/** Returns whether the opinion is sure enough to contradict a name. */
export function isConfident(opinion: VoiceIdentity | null): boolean {
  return opinion !== null && opinion.cos >= VOICEPRINT_ACCEPT_COS;
}
