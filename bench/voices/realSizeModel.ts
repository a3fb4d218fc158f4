import {
  type Layers,
  type Step,
  type Weights,
  writeSpeakerModel,
} from '../../src/agent/speaker/testSpeakerModel.ts';

const BANDS = 64;
const WIDTH = 1024;

/** Layers that process every 10 ms of the audio, and layers that process only the result. */
const LAYERS_ON_AUDIO = 16;
const LAYERS_ON_SUM = 8;

/**
 * Writes a model with 25 million parameters, like the real one, and about as much arithmetic. Returns
 * its path.
 */
export function writeRealSizeModel(path: string): string {
  return writeSpeakerModel(path, {}, realSizeLayers());
}

function realSizeLayers(): Layers {
  const steps: Step[] = [];
  const weights: Record<string, Weights> = {};

  function layer(input: string, output: string, from: number, to: number): string {
    const values = Float32Array.from(
      { length: from * to },
      () => (Math.random() - 0.5) * Math.sqrt(24 / from),
    );
    weights[`${output}.weights`] = { shape: [to, from, 1], values };
    steps.push(['Conv', [input, `${output}.weights`], `${output}.sum`]);
    steps.push(['Relu', [`${output}.sum`], output]);
    return output;
  }

  let last = layer('audio', 'wide', BANDS, WIDTH);
  for (let at = 0; at < LAYERS_ON_AUDIO; at += 1) last = layer(last, `audio${at}`, WIDTH, WIDTH);
  steps.push(['ReduceMean', [last], 'all', { axes: [2], keepdims: 1 }]);
  last = 'all';
  for (let at = 0; at < LAYERS_ON_SUM; at += 1) last = layer(last, `sum${at}`, WIDTH, WIDTH);
  layer(last, 'heard', WIDTH, BANDS);
  return { steps, weights };
}
