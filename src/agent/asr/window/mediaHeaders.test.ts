/*
 * Feeds hand-built JPEG bytes and a generated WAV recording to the header readers, and expects
 * either exact sizes or undefined.
 */
import { expect, test } from 'vitest';

import { recordingOf } from '../audio/testAudio.ts';
import { decodeJpegMeta, decodeWavMeta } from './mediaHeaders.ts';

const START = 'ffd8';
/** An EXIF segment that contains the frame header of a preview. */
const EXIF = 'ffe1000bffc0000b0800100010';
/**
 * The marker c4 lies between c0 and cf like those of frame headers, but its segment must be
 * skipped.
 */
const HUFFMAN = 'ffc40004aaaa';
/**
 * The height comes before the width, so 0438 and 0780 are read as 1920 by 1080.
 */
const frameHeader = (marker: string, height: string, width: string) =>
  `ff${marker}000b08${height}${width}01012200`;

test.each([
  ['behind a preview', START + EXIF + frameHeader('c0', '0438', '0780'), [1920, 1080]],
  ['behind a table', START + HUFFMAN + frameHeader('c0', '0001', '0002'), [2, 1]],
  ['progressive, after fill bytes', `${START}ffff${frameHeader('c2', '0003', '0004')}`, [4, 3]],
  ['no height', START + frameHeader('c0', '0000', '0002'), undefined],
  ['cut off', `${START}ffc0000b080438`, undefined],
  ['a segment without a length', `${START}ffe10001`, undefined],
  ['image data first', `${START}ffda0002`, undefined],
  ['another kind of file', `8950${frameHeader('c0', '0001', '0002')}`, undefined],
])('reads the size of a JPEG: %s', (_name, hex, size) => {
  const meta = decodeJpegMeta(Buffer.from(hex, 'hex'));
  expect(meta && [meta.frameWidth, meta.frameHeight]).toEqual(size);
});

test('the length of a recording is read from its header alone', () => {
  const wav = recordingOf([305, 1, 1]);
  const meta = { audioBytes: 122_000, audioDurationMs: 30_500 };
  expect(decodeWavMeta(wav)).toEqual(meta);
  // Four base64 characters hold 3 bytes: 60 give 45 bytes, enough for the 44 of the header, while
  // 56 give only 42.
  expect(decodeWavMeta(wav.slice(0, 60))).toEqual(meta);
  for (const other of [undefined, '', wav.slice(0, 56), `AAAA${wav.slice(4)}`, '!'.repeat(88)]) {
    expect(decodeWavMeta(other)).toBeUndefined();
  }
});
