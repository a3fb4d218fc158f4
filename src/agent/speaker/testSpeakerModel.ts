import { writeFileSync } from 'node:fs';

/**
 * Makes speaker models for tests, in the extractor's own format. They replace the real one, which is a
 * hundred megabytes. Each voice is recognised by the pitches that stand out in it. That is enough to
 * distinguish two tones, and the speakers of the sample meeting.
 */

type Field = readonly [number: number, content: number | string | Uint8Array];

/** A step of a graph: its operation, its inputs, its output and its attributes. */
export type Step = readonly [
  kind: string,
  inputs: readonly string[],
  output: string,
  attributes?: Readonly<Record<string, number | readonly number[]>>,
];

/** The constants that a graph works with. */
export interface Weights {
  readonly shape: readonly number[];
  readonly values: Float32Array;
}

/** The steps from `audio` to `heard`, both of which have 64 bands for every 10 ms. */
export interface Layers {
  readonly steps: readonly Step[];
  readonly weights: Readonly<Record<string, Weights>>;
}

const BANDS = 64;
const FLOAT = 1;
const INTEGER = 7;

/** How the real model describes itself to the extractor. */
const METADATA = {
  framework: 'nemo',
  language: 'English',
  output_dim: '192',
  feat_dim: String(BANDS),
  sample_rate: '16000',
  window_size_ms: '25',
  window_stride_ms: '10',
  feature_normalize_type: 'per_feature',
};

/** Writes a model of a few kilobytes (more with large layers) and returns its path. */
export function writeSpeakerModel(
  path: string,
  metadata: Readonly<Record<string, string>> = {},
  { steps, weights } = outstandingPitches(),
): string {
  const graph = message(
    ...[
      ...steps,
      ['ReduceMean', ['heard'], 'mean', { axes: [2], keepdims: 0 }] as const,
      // Three times 64 makes the 192 numbers of a voice.
      ['Concat', ['mean', 'mean', 'mean'], 'voice', { axis: 1 }] as const,
    ].map((step) => [1, node(step)] as const),
    [2, 'speaker'],
    ...Object.entries(weights).map(([name, { shape, values }]) => {
      const bytes = new Uint8Array(values.buffer, values.byteOffset, values.byteLength);
      const sizes = shape.map((size) => [1, size] as const);
      return [5, message(...sizes, [2, FLOAT], [8, name], [9, bytes])] as const;
    }),
    [11, tensor('audio', FLOAT, ['batch', BANDS, 'time'])],
    [11, tensor('length', INTEGER, ['batch'])],
    // The extractor reads the second output. The first one of the real model names the speakers that it
    // was trained on.
    [12, tensor('mean', FLOAT, ['batch', BANDS])],
    [12, tensor('voice', FLOAT, ['batch', 3 * BANDS])],
  );
  const model = message(
    [1, 8],
    [7, graph],
    [8, message([2, 13])],
    ...Object.entries({ ...METADATA, ...metadata }).map(
      ([key, value]) => [14, message([1, key], [2, value])] as const,
    ),
  );
  writeFileSync(path, model);
  return path;
}

/**
 * Each band is normalised to mean 0 and deviation 1, so its volume says nothing. What is left of a
 * voice is how often each band is loud compared with its own average, and with the bands next to it.
 */
function outstandingPitches(): Layers {
  const contrast = new Float32Array(BANDS * BANDS);
  for (let band = 0; band < BANDS; band += 1) {
    contrast[band * BANDS + band] = 2;
    for (const beside of [Math.max(0, band - 2), Math.min(BANDS - 1, band + 2)]) {
      contrast[band * BANDS + beside] = (contrast[band * BANDS + beside] ?? 0) - 1;
    }
  }
  return {
    steps: [
      ['Add', ['audio', 'quiet'], 'loud'],
      ['Relu', ['loud'], 'peaks'],
      ['ReduceMean', ['peaks'], 'loudness', { axes: [2], keepdims: 1 }],
      ['Conv', ['loudness', 'contrast', 'threshold'], 'contrasts'],
      ['Relu', ['contrasts'], 'heard'],
    ],
    weights: {
      quiet: { shape: [1], values: Float32Array.of(-1) },
      contrast: { shape: [BANDS, BANDS, 1], values: contrast },
      threshold: { shape: [BANDS], values: new Float32Array(BANDS).fill(-0.016) },
    },
  };
}

/**
 * One second of this tone is one second of a voice. It comes in short bursts over faint noise, because
 * anything constant disappears once a band is normalised to mean 0.
 */
export function tone(hertz: number, seconds: number, sampleRate = 16_000): Float32Array {
  let noise = 1;
  return Float32Array.from({ length: Math.round(seconds * sampleRate) }, (_, index) => {
    const time = index / sampleRate;
    noise = (noise * 48_271) % 2_147_483_647;
    const burst = time % 0.2 < 0.05 ? 0.3 * Math.sin(2 * Math.PI * hertz * time) : 0;
    return burst + 0.001 * (noise / 2_147_483_647 - 0.5);
  });
}

function node([kind, inputs, output, attributes = {}]: Step): Buffer {
  return message(
    ...inputs.map((input) => [1, input] as const),
    [2, output],
    [4, kind],
    ...Object.entries(attributes).map(([name, value]) => [5, attribute(name, value)] as const),
  );
}

function attribute(name: string, value: number | readonly number[]): Buffer {
  return typeof value === 'number'
    ? message([1, name], [3, value], [20, 2])
    : message([1, name], ...value.map((item) => [8, item] as const), [20, 7]);
}

function tensor(name: string, type: number, shape: readonly (number | string)[]): Buffer {
  const dimensions = shape.map(
    (size) => [1, message([typeof size === 'number' ? 1 : 2, size])] as const,
  );
  return message([1, name], [2, message([1, message([1, type], [2, message(...dimensions)])])]);
}

/** Encodes a protocol-buffer message. */
function message(...fields: readonly Field[]): Buffer {
  return Buffer.concat(
    fields.flatMap(([number, content]) => {
      if (typeof content === 'number') return [varint(number * 8), varint(content)];
      const bytes = Buffer.from(content as Uint8Array);
      return [varint(number * 8 + 2), varint(bytes.length), bytes];
    }),
  );
}

function varint(value: number): Buffer {
  const bytes: number[] = [];
  let rest = value;
  for (; rest >= 128; rest = Math.floor(rest / 128)) bytes.push((rest % 128) + 128);
  return Buffer.from([...bytes, rest]);
}
