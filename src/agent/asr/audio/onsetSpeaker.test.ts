/*
 * Describes each recording as stretches of constant loudness and checks who is said to have
 * started the line. The table varies the audio within one long span, and the last test varies the
 * span and the engineer's channel over the same audio.
 */
import { expect, test } from 'vitest';

import { onsetSpeaker } from './onsetSpeaker.ts';
import { recordingOf, type Stretch } from './testAudio.ts';
import { decodeWav } from './wav.ts';

/**
 * The default end lies far beyond the recordings, so the span is limited by the audio or by the
 * cap of 15 seconds.
 */
const onsetOf = (stretches: Stretch[], start = 0, end = 99, selfChannel = 1) =>
  onsetSpeaker(decodeWav(recordingOf(...stretches)), selfChannel, start, end);

// 16 of 20 frames are a share of 0.8, below the 0.85 needed, which 17 reach exactly. In the case
// of the bump, equal levels count as wins for the far end, which gets 17 of 20, but the three loud
// frames give the engineer's channel more energy overall.
test.each<[string, Stretch[], string]>([
  ['the engineer alone', [[10, 0, 1000]], 'self'],
  ['the far end alone', [[10, 1000, 0]], 'other'],
  [
    'two voiced frames',
    [
      [2, 0, 1000],
      [9, 0, 100],
    ],
    'unknown',
  ],
  ['three voiced frames', [[3, 500, 1000]], 'self'],
  ['room noise', [[20, 249, 0]], 'unknown'],
  ['no clear winner in loudness', [[10, 1000, 1400]], 'unknown'],
  ['exactly one and a half times as loud', [[3, 700, 1050]], 'self'],
  [
    '16 of 20 frames',
    [
      [16, 0, 1000],
      [4, 300, 0],
    ],
    'unknown',
  ],
  [
    '17 of 20 frames',
    [
      [17, 0, 1000],
      [3, 300, 0],
    ],
    'self',
  ],
  [
    "a bump of the microphone in the far end's speech",
    [
      [17, 300, 300],
      [3, 0, 2000],
    ],
    'unknown',
  ],
  [
    'a reply after the onset',
    [
      [25, 0, 1000],
      [100, 3000, 0],
    ],
    'self',
  ],
  [
    'silence before the speech',
    [
      [30, 0, 0],
      [25, 0, 1000],
      [50, 3000, 0],
    ],
    'self',
  ],
  [
    'speech after 15 seconds',
    [
      [150, 0, 0],
      [50, 0, 1000],
    ],
    'unknown',
  ],
  ['one channel', [[10, 1000]], 'unknown'],
])('%s', (_name, stretches, expected) => {
  expect(onsetOf(stretches)).toBe(expected);
});

test('each span is judged on its own, and only against channels that exist', () => {
  const turns: Stretch[] = [
    [10, 1000, 0],
    [10, 0, 1000],
  ];
  expect(onsetOf(turns, 0, 1)).toBe('other');
  expect(onsetOf(turns, 1, 2)).toBe('self');
  expect(onsetOf(turns, 2, 3)).toBe('unknown');
  // A span that ends before it starts has no frames, so there is nothing to judge.
  expect(onsetOf(turns, 1, 0.5)).toBe('unknown');
  expect(onsetOf(turns, 0, 1, 0)).toBe('self');
  expect(onsetOf(turns, 0, 1, 2)).toBe('unknown');
});
