import { once } from 'node:events';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';

import { errorText } from '../../shared/errors.ts';
import type { ThreadRequest } from './embedderThread.ts';
import { EXTRACTOR_MODULE, keepExtractor } from './speakerEmbedder.ts';
import { resolveTitanetModelPath } from './titanetModel.ts';

/** A voice, with the samples that it was computed from. */
interface EmbeddedSpan {
  /** Of length 1. */
  readonly vec: Float32Array;
  readonly samples: Float32Array;
}

/**
 * Computes voices in a separate thread, because those of one window take the model half a second. The
 * answers come in the order of the questions.
 */
export interface BackgroundEmbedder {
  /** Returns whether voices can be distinguished, as far as is known. Loads nothing. */
  hasModel(): boolean;
  /** Starts to load the model, if that hasn't happened yet. Returns false if there is none. */
  load(): boolean;
  /**
   * Takes the samples over and returns them with the voice. Resolves to null if the span yields none,
   * or if the thread fails. Never rejects.
   */
  embed(samples: Float32Array, sampleRate: number): Promise<EmbeddedSpan | null>;
  /** Resolves when all questions are answered and the thread has ended. */
  stop(): Promise<void>;
}

/** The program's scripts are built into one folder. */
const THREAD = join(import.meta.dirname, 'embedderThread.js');

export function createBackgroundEmbedder(
  findModel: () => string | null = resolveTitanetModelPath,
  threadPath = THREAD,
): BackgroundEmbedder {
  const waiting: ((span: EmbeddedSpan | null) => void)[] = [];
  let thread: Worker | undefined;
  /** Resolves when the thread may be asked. Stays pending if it can't load the model. */
  let isReady = Promise.resolve();
  /** The model that is there doesn't work, or the program is ending. */
  let isUnusable = false;
  let isMissingLogged = false;

  function logMissing(): void {
    if (isMissingLogged) return;
    isMissingLogged = true;
    console.warn(
      '[voiceprint] no TitaNet embedder on this machine — the speaker prior is OFF (labels emit unchanged). Set KELVO_TITANET_MODEL to point at the model.',
    );
  }

  function start(modelPath: string): Worker {
    const started = new Worker(threadPath, { workerData: modelPath });
    let isLoaded = false;
    isReady = new Promise((resolve) => {
      started.once('message', () => {
        isLoaded = true;
        // Before it gets its first question, in case it crashes at that.
        keepExtractor();
        console.log(`[voiceprint] TitaNet embedder ready (${EXTRACTOR_MODULE})`);
        started.on('message', (span: EmbeddedSpan | null) => waiting.shift()?.(span));
        resolve();
      });
    });
    started.on('error', (error) =>
      console.warn(`[voiceprint] the speaker model failed: ${errorText(error)}`),
    );
    started.on('exit', () => {
      thread = undefined;
      // If it worked before, the next window starts it again.
      if (!isLoaded && !isUnusable) {
        isUnusable = true;
        logMissing();
      }
      for (const answer of waiting.splice(0)) answer(null);
    });
    return started;
  }

  function send(request: ThreadRequest, owned: ArrayBuffer[] = []): void {
    const receiver = thread;
    void isReady.then(() => receiver?.postMessage(request, owned));
  }

  function load(): boolean {
    if (thread) return true;
    if (isUnusable) return false;
    const modelPath = findModel();
    if (modelPath) thread = start(modelPath);
    // It may still be on its way: the next window looks again.
    else logMissing();
    return modelPath !== null;
  }

  return {
    hasModel: () => !isUnusable && findModel() !== null,
    load,
    embed: (samples, sampleRate) =>
      new Promise((resolve) => {
        if (!load()) return resolve(null);
        waiting.push(resolve);
        send({ samples, sampleRate }, [samples.buffer as ArrayBuffer]);
      }),
    async stop() {
      isUnusable = true;
      if (!thread) return;
      send('stop');
      await once(thread, 'exit');
    },
  };
}
