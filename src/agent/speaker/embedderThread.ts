import { parentPort, workerData } from 'node:worker_threads';

import { createSpeakerEmbedder } from './speakerEmbedder.ts';

/** What the thread is sent: a span, or the request to end. */
export type ThreadRequest = SpanAudio | 'stop';

interface SpanAudio {
  readonly samples: Float32Array;
  readonly sampleRate: number;
}

/**
 * The thread that `backgroundEmbedder.ts` starts. It reports that the model is loaded, then answers one
 * span after the other. Without a usable model, it ends.
 */
const embedder = createSpeakerEmbedder(workerData as string);
if (embedder) {
  parentPort?.postMessage('loaded');
  parentPort?.on('message', (request: ThreadRequest) => {
    if (request === 'stop') {
      parentPort?.close();
      return;
    }
    const { samples, sampleRate } = request;
    const vec = embedder.embed(samples, sampleRate);
    parentPort?.postMessage(vec && { vec, samples }, [samples.buffer as ArrayBuffer]);
  });
}
