/*
 * Builds short recordings with constant levels, so that the level of each 100 ms frame is known
 * exactly, and checks framing, the owner of the onset and the clip right at their thresholds.
 */
import { expect, test } from 'vitest';

import { analyseSpan, clippedPcm, clipToFarSpeech, frames, oracleLabel } from './speechClip.ts';

/**
 * With one sample per millisecond, sample positions and clip lengths can be read as milliseconds.
 */
const RATE = 1000;

/** Returns audio with 100 ms for each pair of levels, and some extra samples. */
function audioOf(levels: readonly (readonly [far: number, near: number])[], more = 0) {
  const tenths = levels.flatMap((pair) => Array.from({ length: RATE / 10 }, () => pair));
  // Flattening the pairs interleaves the two channels. The extra samples repeat the first levels
  // and make an incomplete frame if there are fewer than 100.
  const samples = Int16Array.from([...tenths, ...tenths.slice(0, more)].flat());
  return { samples, sampleRate: RATE, channels: 2 };
}

test('only whole frames count, from the start of the span', () => {
  const audio = audioOf(
    [
      [300, 0],
      [0, 400],
      [500, 500],
    ],
    50,
  );
  expect(frames(audio, 0, 350)).toEqual([
    { r0: 300, r1: 0 },
    { r0: 0, r1: 400 },
    { r0: 500, r1: 500 },
  ]);
  expect(frames(audio, 100, 250)).toEqual([{ r0: 0, r1: 400 }]);
  expect(frames(audio, 900, 2000)).toEqual([]);
  // The tie at 500 goes to channel 1, which therefore wins two of three frames.
  expect(analyseSpan(audio, 0, 350)).toMatchObject({ voiced: 3, win0: 1, win1: 2, purity: 2 / 3 });
  expect(analyseSpan(audio, 0, 50)).toMatchObject({ voiced: 0, purity: 0, onsetRms0: 0 });
  expect(analyseSpan(audio, 50, 50)).toBeUndefined();
});

// 300 to 200 is exactly the margin of 1.5, and 201 just misses it. Two frames are too few to
// decide. In the last case channel 0 is three times louder overall, but wins only half of the
// frames.
test.each([
  ['OTHER', [[300, 200]], 3],
  ['SELF', [[200, 300]], 3],
  ['UNKNOWN', [[300, 201]], 3],
  ['UNKNOWN', [[300, 0]], 2],
  [
    'UNKNOWN',
    [
      [900, 0],
      [0, 300],
    ],
    10,
  ],
] as const)('%s owns the onset of %j', (label, pattern, times) => {
  const audio = audioOf(Array.from({ length: times }, () => pattern).flat());
  expect(oracleLabel(analyseSpan(audio, 0, 10_000))).toBe(label);
});

test('speech after the onset changes nothing', () => {
  // These 25 frames fill the 2500 ms of the onset exactly.
  const onset = Array.from({ length: 25 }, () => [300, 0] as const);
  const rest = Array.from({ length: 50 }, () => [0, 900] as const);
  expect(oracleLabel(analyseSpan(audioOf([...onset, ...rest]), 0, 10_000))).toBe('OTHER');
});

test("the clip contains the others' speech and nothing else", () => {
  const audio = audioOf([
    [300, 0],
    [300, 200],
    [100, 0],
    [600, 0],
    [300, 201],
    [0, 900],
  ]);
  const clip = clipToFarSpeech(audio, 0, 600, 0);
  expect(clip).toEqual({
    intervals: [
      { a: 0, b: 200 },
      { a: 300, b: 400 },
    ],
    ms: 300,
    voicedMs: 500,
    spanMs: 600,
    farPurity: 0.6,
  });
  const pcm = clippedPcm(audio, clip, 0);
  // Sample 200 already comes from the frame at 300 ms, so the quiet gap has been cut out.
  expect([pcm.length, pcm[199], pcm[200]]).toEqual([300, 300 / 32_768, 600 / 32_768]);
  expect(clippedPcm(audio, clipToFarSpeech(audio, 200, 300, 0), 0)).toHaveLength(0);
  // Read as one channel, the 100 pairs become 200 samples and so last 200 ms.
  const mono = { ...audioOf([[300, 300]]), channels: 1 };
  expect([0, 1].map((far) => clipToFarSpeech(mono, 0, 200, far).ms)).toEqual([200, 0]);
});
