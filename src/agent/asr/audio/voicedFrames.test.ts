import { expect, test } from 'vitest';

import { encodeWav } from '../../../shared/encodeWav.ts';
import { recordingOf } from './testAudio.ts';
import { voicedSecondsOf } from './voicedFrames.ts';
import { decodeWav, readWav } from './wav.ts';

test('speech is counted in whole tenths of a second', () => {
  const voiced = (...levels: number[]) => voicedSecondsOf(decodeWav(recordingOf([3.5, ...levels])));
  expect(voiced(250, 0)).toBeCloseTo(0.3);
  expect(voiced(0, 0, 250)).toBeCloseTo(0.3);
  expect(voiced(249, 249)).toBe(0);
  expect(voicedSecondsOf(null)).toBe(0);
});

test('two quiet channels that take turns are as loud as a single one', () => {
  const samples = Int16Array.from({ length: 200 }, (_, at) =>
    at % 4 === 0 || at % 4 === 3 ? 260 : 0,
  );
  expect(voicedSecondsOf(readWav(encodeWav({ samples, sampleRate: 1000, channels: 2 })))).toBe(0.1);
});
