import { createRequire } from 'node:module';

import { errorText } from '../../shared/errors.ts';
import { assertTitanetModel, resolveTitanetModelPath } from './titanetModel.ts';
import { dotProduct, toUnitLength } from './voiceVectors.ts';

/** The sample rate that the model was made for. */
export const EMBED_SAMPLE_RATE = 16_000;

export const EXTRACTOR_MODULE = 'sherpa-onnx-node';

/**
 * Turns speech into a vector of length 1. The more similar two voices are, the higher their cosine
 * similarity.
 */
export interface SpeakerEmbedder {
  /**
   * Blocks the event loop while it computes. Returns null if the span yields no vector, and never
   * throws. The samples are those of one channel, from -1 to 1.
   */
  embed(pcm: Float32Array, sampleRate: number): Float32Array | null;
}

/** The part of the extractor's module that is used here. The module comes without types. */
interface SpeakerModule {
  readonly SpeakerEmbeddingExtractor: new (config: {
    model: string;
    numThreads: number;
    debug: boolean;
  }) => SpeakerEmbeddingExtractor;
}

interface SpeakerEmbeddingExtractor {
  createStream(): AudioStream;
  isReady(stream: AudioStream): boolean;
  compute(stream: AudioStream, enableExternalBuffer: boolean): Float32Array;
}

interface AudioStream {
  acceptWaveform(audio: { samples: Float32Array; sampleRate: number }): void;
  inputFinished(): void;
}

/**
 * Loads the model, which takes a moment and then stays in memory. Returns null if there is no model
 * file, or if the model or the extractor's module can't be loaded.
 */
export function createSpeakerEmbedder(
  modelPath: string | null = resolveTitanetModelPath(),
): SpeakerEmbedder | null {
  if (!modelPath) return null;
  try {
    assertTitanetModel(modelPath);
    // Not loaded when the program starts: if this module doesn't work here, only voices should be
    // affected.
    const { SpeakerEmbeddingExtractor } = createRequire(import.meta.url)(
      EXTRACTOR_MODULE,
    ) as SpeakerModule;
    return embedderOver(
      new SpeakerEmbeddingExtractor({ model: modelPath, numThreads: 2, debug: false }),
    );
  } catch (error) {
    console.warn(`[voiceprint] ${EXTRACTOR_MODULE} failed to load: ${errorText(error)}`);
    return null;
  }
}

/**
 * Makes sure that another thread can load the extractor's module after the one that has it now. When no
 * thread has it any more, Node can't load it again in the same process. Loading it here is fast, because
 * that thread has already read it.
 */
export function keepExtractor(): void {
  try {
    createRequire(import.meta.url)(`${EXTRACTOR_MODULE}/addon.js`);
  } catch {
    // Voices still work for as long as that thread does.
  }
}

function embedderOver(extractor: SpeakerEmbeddingExtractor): SpeakerEmbedder {
  return {
    embed(pcm, sampleRate) {
      if (pcm.length === 0) return null;
      try {
        const stream = extractor.createStream();
        const samples = resampleTo16k(pcm, sampleRate);
        stream.acceptWaveform({ samples, sampleRate: EMBED_SAMPLE_RATE });
        stream.inputFinished();
        if (!extractor.isReady(stream)) return null;
        // Electron refuses buffers outside its own memory.
        const vector = extractor.compute(stream, false);
        const squares = dotProduct(vector, vector);
        return squares > 0 && Number.isFinite(squares) ? toUnitLength(vector) : null;
      } catch {
        return null;
      }
    },
  };
}

/**
 * Interpolates linearly between the samples. Audio at 16 kHz or at an unknown rate is returned without
 * copying.
 */
export function resampleTo16k(pcm: Float32Array, sampleRate: number): Float32Array {
  if (!sampleRate || sampleRate === EMBED_SAMPLE_RATE) return pcm;
  const ratio = sampleRate / EMBED_SAMPLE_RATE;
  const resampled = new Float32Array(Math.max(1, Math.floor(pcm.length / ratio)));
  for (let index = 0; index < resampled.length; index += 1) {
    const position = index * ratio;
    const left = Math.floor(position);
    const a = pcm[left] ?? 0;
    resampled[index] = a + ((pcm[left + 1] ?? a) - a) * (position - left);
  }
  return resampled;
}
