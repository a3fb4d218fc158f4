/*
 * Checks the loudness test per tenth of a second, at its threshold of 250 and across channels.
 */
import { expect, test } from 'vitest';

import { encodeWav } from '../../../shared/encodeWav.ts';
import { recordingOf } from './testAudio.ts';
import { loudVoices } from './voicedFrames.ts';
import { decodeWav, readWav } from './wav.ts';

test('speech is measured in whole tenths of a second', () => {
  // 3.5 tenths are 350 sample frames. The last 50 don't fill a tenth, so three results remain.
  const voices = (...levels: number[]) => loudVoices(decodeWav(recordingOf([3.5, ...levels]))!);
  expect(voices(250, 0)).toEqual([true, true, true]);
  expect(voices(0, 0, 250)).toEqual([true, true, true]);
  expect(voices(249, 249)).toEqual([false, false, false]);
});

test('two quiet channels that take turns are as loud as a single one', () => {
  // Even frames sound only on the first channel and odd ones only on the second. Each has an RMS
  // of about 184, below 250, but the louder one at each instant gives 260.
  const samples = Int16Array.from({ length: 200 }, (_, at) =>
    at % 4 === 0 || at % 4 === 3 ? 260 : 0,
  );
  const wav = readWav(encodeWav({ samples, sampleRate: 1000, channels: 2 }));
  expect(loudVoices(wav!)).toEqual([true]);
});
