import { existsSync } from 'node:fs';
import { join } from 'node:path';

import { type Env, envText } from '../../shared/env.ts';
import { readOnnxModel, type Shape } from './onnxModel.ts';

/** Its place in the folder of resources. */
export const MODEL_FILE = join('models', 'nemo_en_titanet_large.onnx');

/** The extractor reads these as positive integers. */
const SIZES = ['output_dim', 'feat_dim', 'sample_rate', 'window_size_ms', 'window_stride_ms'];

/** Returns the user's own copy of the model, or the one that came with the program, or undefined. */
export function resolveTitanetModelPath(
  env: Env = process.env,
  // Only the packaged program has this folder.
  resourcesFolder: string | undefined = process.resourcesPath,
): string | null {
  const candidates = [
    envText(env, 'KELVO_TITANET_MODEL'),
    resourcesFolder && join(resourcesFolder, MODEL_FILE),
  ];
  return candidates.find((path) => path && existsSync(path)) ?? null;
}

/** Throws for a file that would make the extractor end the whole process. */
export function assertTitanetModel(path: string): void {
  const { metadata, inputs, outputs } = readOnnxModel(path);
  const isNemo =
    metadata.get('framework') === 'nemo' &&
    metadata.get('language') &&
    ['', 'per_feature'].includes(metadata.get('feature_normalize_type') ?? '') &&
    SIZES.every((name) => /^[1-9]\d*$/.test(metadata.get(name) ?? ''));
  if (!isNemo) throw new Error('the model file is not a NeMo speaker model');

  // The extractor relies on the metadata alone. If that were wrong, it would pass the graph unsuitable
  // input and read past the end of a voice.
  const isOf = (shape: Shape | undefined, name: string): boolean =>
    shape !== undefined && [undefined, Number(metadata.get(name))].includes(shape[1]);
  if (!isOf(inputs[0], 'feat_dim') || !isOf(outputs[1], 'output_dim')) {
    throw new Error("the model file's metadata doesn't match its graph");
  }
}
