/*
 * Exercises the speaker embedder with small generated models and tones instead of the real model
 * and recorded speech. It covers the vectors themselves, the refusal of unsuitable model files,
 * the choice between the user's model and the shipped one, and the resampling that precedes each
 * computation. The model files share one temporary folder, which is removed at the end.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';

import { createSpeakerEmbedder, resampleTo16k, type SpeakerEmbedder } from './speakerEmbedder.ts';
import { tone, writeSpeakerModel } from './testSpeakerModel.ts';
import { resolveTitanetModelPath } from './titanetModel.ts';
import { dotProduct } from './voiceVectors.ts';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'kelvo-voices-'));
});
afterAll(() => rmSync(folder, { recursive: true }));
// Each refused file must cause exactly one warning, so the spy on the console can't carry its
// calls over to the next case.
afterEach(() => vi.restoreAllMocks());

describe('the speaker embedder', () => {
  let embedder: SpeakerEmbedder | null;
  beforeAll(() => {
    embedder = createSpeakerEmbedder(writeSpeakerModel(join(folder, 'model.onnx')));
  });

  it('returns similar vectors of length 1 for similar voices, at any sample rate', () => {
    // If the embedder or its vector were null, the empty array would fail the length check below.
    const voice = embedder?.embed(tone(300, 1), 16_000) ?? new Float32Array();
    // Three seconds at 48 kHz differ from the first tone in length and rate but not in pitch, so
    // the vectors should nearly coincide.
    const later = embedder?.embed(tone(300, 3, 48_000), 48_000) ?? new Float32Array();
    const other = embedder?.embed(tone(2000, 1), 16_000) ?? new Float32Array();
    expect(voice).toHaveLength(192);
    expect(dotProduct(voice, voice)).toBeCloseTo(1, 5);
    expect(dotProduct(voice, later)).toBeGreaterThan(0.95);
    expect(dotProduct(voice, other)).toBeLessThan(0.05);
  });

  it('returns no vector for a span that is too short', () => {
    expect(embedder?.embed(new Float32Array(), 16_000)).toBeNull();
    // Ten samples are far less than one window of 25 ms, which takes 400 samples at 16 kHz.
    expect(embedder?.embed(new Float32Array(10), 16_000)).toBeNull();
  });
});

describe('a model file', () => {
  // The extractor would end this process for each of the first seven.
  it.each([
    ['whose graph takes a different input', { feat_dim: '80' }],
    ['whose vectors are shorter than declared', { output_dim: '2000000000' }],
    ['from another framework', { framework: 'wespeaker' }],
    ['without a framework', { framework: '' }],
    ['without a size', { feat_dim: '' }],
    ['with a size that isn’t a number', { window_size_ms: 'long' }],
    ['with an unknown normalisation', { feature_normalize_type: 'global' }],
    ['that is text', 'not a model'],
    ['that is empty', ''],
    ['that is cut off', (whole: Buffer) => whole.subarray(0, 300)],
  ])('%s is refused with a warning', (_what, fault) => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    // An object replaces entries of the metadata only. With a `feat_dim` of 80, for example, the
    // graph still takes 64 bands, and this contradiction must be noticed. For the other faults, an
    // intact model is written first and then overwritten.
    const path = writeSpeakerModel(
      join(folder, 'wrong.onnx'),
      typeof fault === 'object' ? fault : {},
    );
    // The type is compared, not the truth of the value, because the empty file is given as an
    // empty string.
    if (typeof fault === 'string') writeFileSync(path, fault);
    if (typeof fault === 'function') writeFileSync(path, fault(readFileSync(path)));
    expect(createSpeakerEmbedder(path)).toBeNull();
    expect(warn).toHaveBeenCalledExactlyOnceWith(
      expect.stringMatching(/^\[voiceprint\] sherpa-onnx-node failed to load: ./),
    );
  });

  it("is the user's own if there is one, otherwise the program's", () => {
    const shipped = join(folder, 'models', 'nemo_en_titanet_large.onnx');
    const own = writeSpeakerModel(join(folder, 'own.onnx'));
    const resolve = (path: string) =>
      resolveTitanetModelPath({ KELVO_TITANET_MODEL: path }, folder);
    // There is no shipped model yet, so a path to a missing file leads to null. The order matters:
    // the same call finds the shipped model further down.
    expect([resolve(own), resolve(join(folder, 'gone.onnx'))]).toEqual([own, null]);
    // Null is passed on explicitly, so the default parameter doesn't look for a model elsewhere.
    expect(createSpeakerEmbedder(resolve(''))).toBeNull();
    mkdirSync(join(folder, 'models'));
    writeSpeakerModel(shipped);
    expect([resolve(own), resolve(join(folder, 'gone.onnx')), resolve('')]).toEqual([
      own,
      shipped,
      shipped,
    ]);
  });
});

describe('resampling', () => {
  const ramp = (length: number) => Float32Array.from({ length }, (_, index) => index);

  it('interpolates linearly between the samples', () => {
    // The four results lie at positions 0, 0.5, 1 and 1.5. The last has no right neighbour, so the
    // final sample is repeated.
    expect([...resampleTo16k(Float32Array.of(0, 1), 8000)]).toEqual([0, 0.5, 1, 1]);
    const lowered = resampleTo16k(ramp(4800), 48_000);
    // Every third sample is kept: the second result comes from position 3 and the last from 1599 ×
    // 3 = 4797.
    expect([lowered.length, lowered[1], lowered.at(-1)]).toEqual([1600, 3, 4797]);
    // The ratio of 2.75625 is no whole number, yet rounding down mustn't lose a sample of these
    // ten seconds.
    expect(resampleTo16k(ramp(441_000), 44_100)).toHaveLength(160_000);
  });

  it('copies nothing if the rate is already right', () => {
    const pcm = ramp(3);
    // A rate of 0 stands for an unknown one. Identity is compared, since an equal copy would also
    // have the right contents.
    expect([resampleTo16k(pcm, 16_000), resampleTo16k(pcm, 0)].every((same) => same === pcm)).toBe(
      true,
    );
  });
});
