/*
 * Checks the reading of WAV files and the levels measured from them. One recording is cut up and
 * patched to get unusual or broken files, which must decode to the same levels or to null. The
 * later tests measure spans of generated audio and compare the two channels.
 */
import { expect, test } from 'vitest';

import { recordingOf } from './testAudio.ts';
import { channelRms, decodeWav, readWav, segmentIsSelf, wavSeconds } from './wav.ts';

const plain = Buffer.from(recordingOf([10, 1000, 2000]), 'base64');
/**
 * The file is cut into its 12-byte header, the format chunk and the data chunk, whose samples
 * start at byte 44.
 */
const HEADER = plain.subarray(0, 12);
const FORMAT = plain.subarray(12, 36);
const DATA = plain.subarray(36);
/**
 * The chunk announces 3 bytes, and a padding byte follows because chunks start at even positions.
 * A reader that doesn't skip it misses the samples.
 */
const oddChunk = Buffer.from('LIST\x03\0\0\0abc\0', 'latin1');

const patched = (position: number, value: number): Buffer => {
  const copy = Buffer.from(plain);
  copy.writeUInt16LE(value, position);
  return copy;
};

// A frame has two channels of 2 bytes, so the 2000 bytes left of the samples are 500 frames, or
// 0.5 seconds.
test.each([
  ['the plain layout', plain, 1],
  ['an odd chunk before the samples', Buffer.concat([HEADER, FORMAT, oddChunk, DATA]), 1],
  ['fewer samples than announced', plain.subarray(0, 44 + 2000), 0.5],
  ['8 bits per sample', patched(34, 8), null],
  ['no channels', patched(22, 0), null],
  ['the format after the samples', Buffer.concat([HEADER, DATA, FORMAT]), null],
  ['a truncated header', plain.subarray(0, 43), null],
  ['another kind of file', Buffer.alloc(100), null],
])('%s', (_name, file, seconds) => {
  const wav = decodeWav(file.toString('base64'));
  expect(wav && wavSeconds(wav)).toBe(seconds);
  // The span ends long after the audio, which must not lower the level. The third channel doesn't
  // exist and measures 0.
  if (wav) expect([0, 1, 2].map((at) => channelRms(wav, at, 0, 9))).toEqual([1000, 2000, 0]);
});

test('samples can be read from a buffer with any alignment', () => {
  // Dropping the first byte makes the samples start at an odd offset, where an `Int16Array` can't
  // be laid over them.
  const wav = readWav(Buffer.concat([Buffer.alloc(1), plain]).subarray(1));
  expect(wav && channelRms(wav, 1, 0, 1)).toBe(2000);
});

test.each([
  [0, 2000],
  [1, 2],
  [127, 129],
  [128, 256],
  [300, 1999],
  [5, 5],
])('the frames from %i to %i have the energy of their samples alone', (first, end) => {
  // The second channel falls from 2000 to 100 in steps of 100 frames, so a span with wrong bounds
  // usually gets another level.
  const levels = Array.from({ length: 20 }, (_, at) => [1, at * 300, (20 - at) * 100] as const);
  const wav = decodeWav(recordingOf(...levels));
  if (!wav) throw new Error('unreadable');
  const squares = Array.from(
    { length: end - first },
    (_, at) => (wav.samples[(first + at) * 2 + 1] ?? 0) ** 2,
  );
  // For the empty span from 5 to 5, dividing by 1 gives 0 instead of NaN.
  const expected = Math.sqrt(squares.reduce((sum, one) => sum + one, 0) / (squares.length || 1));
  expect(channelRms(wav, 1, first / 1000, end / 1000)).toBe(expected);
});

test.each([
  ['the louder channel', [1000, 1001], 1, true],
  ['the quieter channel', [1001, 1000], 1, false],
  ['identical channels', [1000, 1000], 1, true],
  ['silence', [0, 0], 1, false],
  ['less than the margin', [1000, 1499], 1.5, false],
  ['exactly the margin', [1000, 1500], 1.5, true],
  ['one channel', [1000], 1, false],
])('decides for %s whether the engineer spoke', (_name, levels, margin, expected) => {
  // Both channels are silent after 0.4 seconds, which lowers their levels alike and keeps their
  // ratio. The recording ends after one second, so the second span has no audio.
  const wav = decodeWav(recordingOf([4, ...levels], [6, ...levels.map(() => 0)]));
  expect(segmentIsSelf(wav, 1, 0, 1, margin)).toBe(expected);
  expect(segmentIsSelf(wav, 1, 1, 2, margin)).toBe(false);
});
