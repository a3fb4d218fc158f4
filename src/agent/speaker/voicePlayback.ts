import { encodeWav } from '../../shared/encodeWav.ts';
import type { VoiceExcerpt } from './meetingVoices.ts';

/**
 * Silence between excerpts, so that a listener notices where the next begins and whether it is the same
 * person.
 */
const GAP_SECONDS = 0.25;

/** Returns the excerpts of a voice, one after the other, as a WAV file. */
export function excerptsToWav(clips: readonly VoiceExcerpt[]): Buffer {
  const sampleRate = clips[0]?.sampleRate ?? 0;
  const gap = Math.floor(GAP_SECONDS * sampleRate);
  const speech = clips.reduce((total, { pcm }) => total + pcm.length, 0);
  const samples = new Int16Array(speech + gap * Math.max(0, clips.length - 1));
  let position = 0;
  for (const { pcm } of clips) {
    samples.set(pcm, position);
    position += pcm.length + gap;
  }
  return encodeWav({ samples, sampleRate, channels: 1 });
}
