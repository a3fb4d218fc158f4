/*
 * Checks decoding, duration, downmixing and chunking on one tiny stereo file of three frames. The
 * damaged and unusual files are derived from it by inserting a chunk, overwriting header fields or
 * cutting off the end. Each decodable variant goes through both decodeWav and wavDurationMs, which
 * must agree on how much audio there is.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { describe, expect, test } from 'vitest';

import { encodeWav } from '../../shared/encodeWav.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { chunkMono, decodeWav, downmixToMono, wavDurationMs } from './corpusWav.ts';

const wav = encodeWav({
  samples: Int16Array.of(1, -1, 2, -2, 3, -3),
  sampleRate: 16_000,
  channels: 2,
});

/** Returns the file with a LIST chunk of this size before its samples, as ffmpeg writes it. */
function withList(bytes: number): Buffer {
  // A chunk of odd length is followed by a padding byte that its size doesn't count: 25 bytes take
  // up 8 + 25 + 1 = 34.
  const list = Buffer.alloc(8 + bytes + (bytes % 2));
  list.write('LIST', 'latin1');
  list.writeUInt32LE(bytes, 4);
  // The data chunk starts at byte 36, so the samples are found only by stepping over the LIST
  // chunk.
  return Buffer.concat([wav.subarray(0, 36), list, wav.subarray(36)]);
}

const patched = (patch: (copy: Buffer) => unknown) => {
  // Patches a copy, because the other cases share the original.
  const copy = Buffer.from(wav);
  patch(copy);
  return copy;
};

describe('a WAV file', () => {
  test.each([
    ['written by this program', wav, 6],
    ['with a LIST chunk', withList(26), 6],
    ['with a LIST chunk of odd length', withList(25), 6],
    ['that claims too much data', patched((copy) => copy.writeUInt32LE(1_000_000, 40)), 6],
    ['that was cut off within a sample', wav.subarray(0, 55), 5],
    ['whose size was never written', patched((copy) => copy.writeUInt32LE(0, 40)), 0],
  ])('%s can be decoded', async (_name, bytes, length) => {
    const { samples, sampleRate, channels } = decodeWav(bytes);
    expect([sampleRate, channels]).toEqual([16_000, 2]);
    expect([...samples]).toEqual([1, -1, 2, -2, 3, -3].slice(0, length));
    const path = join(newTestFolder(), 'a.wav');
    writeFileSync(path, bytes);
    // Two channels at 16 kHz make 32 samples per millisecond. The tolerance is needed for the
    // cut-off file, whose 11 bytes count as 5.5 samples.
    expect(await wavDurationMs(path)).toBeCloseTo(length / 32, 1);
  });

  // Without a format chunk the code keeps its initial 0, which is why the sixth case reports
  // audioFormat 0.
  test.each([
    [wav.subarray(0, 43), 'WAV too short'],
    [patched((copy) => copy.write('RIFX')), 'not a RIFF file'],
    [patched((copy) => copy.write('AVI ', 8)), 'not a WAVE file'],
    [patched((copy) => copy.writeUInt16LE(3, 20)), 'unsupported WAV audioFormat 3 (need PCM=1)'],
    [patched((copy) => copy.writeUInt16LE(24, 34)), 'unsupported bitsPerSample 24 (need 16)'],
    [patched((copy) => copy.write('none', 12)), 'unsupported WAV audioFormat 0 (need PCM=1)'],
    [patched((copy) => copy.write('none', 36)), 'WAV missing data chunk'],
  ])('is refused if it is invalid: %#', (bytes, message) => {
    expect(() => decodeWav(bytes)).toThrow(message);
  });
});

test('the mean of both channels is rounded towards zero', () => {
  // The pairs average -1.5, 1.5, 32767 and -32767.5. The ninth sample has no partner and is
  // dropped.
  const samples = Int16Array.of(-3, 0, 3, 0, 32767, 32767, -32768, -32767, 9);
  expect([...downmixToMono({ samples, channels: 2, sampleRate: 1 })]).toEqual([
    -1, 1, 32767, -32767,
  ]);
  expect(downmixToMono({ samples, channels: 1, sampleRate: 1 })).toBe(samples);
  expect(() => downmixToMono({ samples, channels: 6, sampleRate: 1 })).toThrow(
    'downmix supports 1 or 2 channels, got 6',
  );
});

test('the chunks contain every sample, each with its time', () => {
  // At 16 kHz, 0.125 ms is two samples, so five samples make three chunks, the last with one.
  const chunks = chunkMono(Int16Array.of(1, 2, 3, 4, 5), 16_000, 0.125);
  expect(chunks.map(({ tsMs, pcm }) => [tsMs, pcm.toString('hex')])).toEqual([
    [0, '01000200'],
    [0.125, '03000400'],
    [0.25, '0500'],
  ]);
});
