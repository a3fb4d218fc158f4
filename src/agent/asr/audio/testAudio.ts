import { encodeWav } from '../../../shared/encodeWav.ts';

const SAMPLE_RATE = 1000;

/** How loud each channel is, far end first, and for how many tenths of a second. */
export type Stretch = readonly [tenths: number, ...levels: number[]];

/** Returns a small test recording in base64. The RMS of each channel is exactly the level given. */
export function recordingOf(...stretches: readonly Stretch[]): string {
  const samples = stretches.flatMap(([tenths, ...levels]) =>
    Array.from({ length: (tenths * SAMPLE_RATE) / 10 }, (_, frame) =>
      levels.map((level) => (frame % 2 === 0 ? level : -level)),
    ).flat(),
  );
  const channels = (stretches[0]?.length ?? 2) - 1;
  const wav = encodeWav({ samples: Int16Array.from(samples), sampleRate: SAMPLE_RATE, channels });
  return wav.toString('base64');
}
