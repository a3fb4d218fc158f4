/*
 * Checks how spans are grouped into voices and which excerpts are kept. The vectors have two
 * dimensions, so that a test can set the similarity of two spans exactly. `hear` fills a span's
 * audio with a value derived from its start, which lets the tests tell from an excerpt's samples
 * which span it was cut from.
 */
import { expect, it } from 'vitest';

import { createMeetingVoices, type MeetingVoices } from './meetingVoices.ts';

/** A direction with this cosine similarity to that of `towards(1)`. */
const towards = (cos: number) => Float32Array.of(cos, Math.sqrt(1 - cos * cos));
/**
 * Low, to keep the arrays small: an excerpt of 2.5 s has 250 samples.
 */
const RATE = 100;

function hear(voices: MeetingVoices, vec: Float32Array, seconds: number, startSeconds = 0) {
  const startMs = startSeconds * 1000;
  return voices.add(
    { vec, seconds, startMs, endMs: startMs + seconds * 1000 },
    { samples: new Float32Array(seconds * RATE).fill(startSeconds / 1000), sampleRate: RATE },
  );
}

// Each row has a similarity just above and just below the limit for its length. A span of exactly
// 1 s already falls under the next limit, 0.226, so 0.227 joins and 0.225 doesn't.
it.each([
  [0.99, 0.16, 0.158],
  [1, 0.227, 0.225],
  [2, 0.296, 0.294],
  [5, 0.369, 0.367],
])('a span of %d s joins a voice if it is similar enough for its length', (seconds, near, far) => {
  // The two similarities are tried on separate meetings, because a span that joins moves the
  // centroid and would shift the second comparison.
  const voices = createMeetingVoices();
  hear(voices, towards(1), 30);
  expect(hear(voices, towards(far), seconds).id).toBe(1);
  const others = createMeetingVoices();
  hear(others, towards(1), 30);
  expect(hear(others, towards(near), seconds).id).toBe(0);
});

it('a voice moves towards each span, weighted by the length of both', () => {
  const voices = createMeetingVoices();
  hear(voices, Float32Array.of(4, 0), 3);
  const { centroid, seconds, samples } = hear(voices, towards(0.6), 1);
  // The first vector is scaled to (1, 0) before it counts, so its original length of 4 has no
  // effect. Weighted by 3 s and 1 s, the sum is (3.6, 0.8), which is scaled to length 1 again.
  const length = Math.hypot(3 + 0.6, 0.8);
  expect(centroid[0]).toBeCloseTo((3 + 0.6) / length);
  expect(centroid[1]).toBeCloseTo(0.8 / length);
  expect([seconds, samples.length]).toEqual([4, 2]);
});

it('voices are sorted by how long they spoke', () => {
  const voices = createMeetingVoices();
  hear(voices, towards(1), 21.4);
  hear(voices, towards(0), 21.5);
  hear(voices, towards(-1), 30);
  // The ids follow the order of arrival, the list follows speaking time. The minimum is inclusive:
  // 21.5 s is enough, 21.4 s isn't.
  expect(voices.list().map(({ id }) => id)).toEqual([2, 1, 0]);
  expect(voices.enrollable(21.5).map(({ id }) => id)).toEqual([2, 1]);
});

// In the first row, the fifth excerpt, at 40 s, leaves 0, 20 and 40 with a distance of 20 s. The
// one at 80 s leaves 0, 40 and 80 with 40 s, so the next is taken at 120 s. In the other rows, the
// smallest gap left is 2 s: 61 comes too soon after 60, but 62 is just far enough.
it.each([
  [
    [0, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 110, 120],
    [0, 40, 80, 120],
  ],
  [
    [0, 1, 2, 3, 60, 61],
    [0, 2, 60],
  ],
  [
    [0, 1, 2, 3, 60, 61, 62],
    [0, 2, 60, 62],
  ],
])('for spans at %j s, the excerpts come from %j', (starts, kept) => {
  const voices = createMeetingVoices();
  for (const start of starts) hear(voices, towards(1), 3, start);
  const clips = voices.list()[0]?.clips ?? [];
  expect(clips.map(({ startMs }) => startMs / 1000)).toEqual(kept);
  // Each is the beginning of its own span.
  expect(clips.map(({ pcm }) => pcm[0])).toEqual(kept.map((start) => Math.round(start * 32.767)));
  expect(clips.every(({ pcm, seconds }) => pcm.length === 250 && seconds === 2.5)).toBe(true);
});

it('an excerpt contains no more than the span, and never exceeds full scale', () => {
  const voices = createMeetingVoices();
  const span = { vec: towards(1), seconds: 0.03, startMs: 0, endMs: 30 };
  // Added without audio, so the voice exists but has nothing to listen to.
  voices.add(span);
  expect(voices.list()[0]?.clips).toEqual([]);
  const { clips } = voices.add(span, {
    samples: Float32Array.of(1.5, -1.2, 0.5),
    sampleRate: RATE,
  });
  expect(clips).toEqual([
    { pcm: Int16Array.of(32_767, -32_767, 16_384), sampleRate: RATE, startMs: 0, seconds: 0.03 },
  ]);
});
