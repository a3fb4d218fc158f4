/** The published speaker model: TitaNet-Large by NVIDIA, under the licence CC-BY-4.0. */
export const MODEL_RELEASE = {
  url: 'https://github.com/k2-fsa/sherpa-onnx/releases/download/speaker-recongition-models/nemo_en_titanet_large.onnx',
  bytes: 101_405_493,
  sha256: 'd51abcf31717ef28162f26acb9d44dd4127c3d44c9b8624f699f3425daca8e77',
};
