import { CHANNELS } from './format.ts';

// The audio thread's own globals, which the DOM library doesn't declare.
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

/** A quarter of a second. Each block wakes the page, which shows its level and stores it. */
const BLOCK_FRAMES = 4096;

/** What both channels contained up to a moment, as interleaved 16-bit samples. */
export interface RecordedBlock {
  readonly samples: Int16Array<ArrayBuffer>;
  /** Epoch milliseconds. Measured here, because a busy page receives its messages late. */
  readonly endMs: number;
}

/**
 * Posts blocks without gaps between them. Any message to it requests the last, incomplete block, which
 * is followed by `null` and nothing else.
 */
class Recorder extends AudioWorkletProcessor {
  #block = new Int16Array(BLOCK_FRAMES * CHANNELS);
  #filled = 0;
  #ended = false;

  constructor() {
    super();
    this.port.onmessage = () => {
      this.#post();
      this.#ended = true;
      this.port.postMessage(null);
    };
  }

  process([input]: Float32Array[][], [output]: Float32Array[][]): boolean {
    if (this.#ended) return false;
    // A source that is silent or gone has no channels, but time continues.
    const frames = output?.[0]?.length ?? 128;
    for (let frame = 0; frame < frames; frame++) {
      for (let channel = 0; channel < CHANNELS; channel++) {
        const sample = Math.round((input?.[channel]?.[frame] ?? 0) * 32768);
        this.#block[this.#filled++] = Math.max(-32768, Math.min(32767, sample));
      }
      if (this.#filled === this.#block.length) this.#post();
    }
    return true;
  }

  #post(): void {
    if (this.#filled === 0) return;
    const samples = this.#block.slice(0, this.#filled);
    this.#filled = 0;
    const block: RecordedBlock = { samples, endMs: Date.now() };
    this.port.postMessage(block, [samples.buffer]);
  }
}

registerProcessor('recorder', Recorder);
