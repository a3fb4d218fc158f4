import { writeFile } from 'node:fs/promises';

import { frameCount } from '../../agent/asr/audio/wav.ts';
import { encodeWav, type PcmAudio } from '../../shared/encodeWav.ts';

/** Returns one channel of a stretch, sample by sample as it was recorded. */
export function cutChannel(
  audio: PcmAudio,
  channel: number,
  startSeconds: number,
  endSeconds: number,
): Int16Array {
  const { samples, channels, sampleRate } = audio;
  const first = Math.max(0, Math.floor(startSeconds * sampleRate));
  const end = Math.min(frameCount(audio), Math.floor(endSeconds * sampleRate));
  const cut = new Int16Array(Math.max(0, end - first));
  for (let frame = 0; frame < cut.length; frame += 1) {
    cut[frame] = samples[(first + frame) * channels + channel] ?? 0;
  }
  return cut;
}

export function monoWav(samples: Int16Array, sampleRate: number): Buffer {
  return encodeWav({ samples, sampleRate, channels: 1 });
}

/** Writes the others' channel of a stretch to a file. */
export async function writeClip(
  path: string,
  { audio, far }: { audio: PcmAudio; far: number },
  startSeconds: number,
  endSeconds: number,
): Promise<void> {
  const samples = cutChannel(audio, far, startSeconds, endSeconds);
  await writeFile(path, monoWav(samples, audio.sampleRate));
}

/** Returns the path of a clip, relative to its page. */
export function clipName(kind: string, index: number, digits = 2): string {
  return `clips/${kind}-${String(index).padStart(digits, '0')}.wav`;
}
