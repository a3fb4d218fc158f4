import { CHANNELS } from './format.ts';

// The audio thread's own globals, which the DOM library doesn't declare.
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

const BLOCK_FRAMES = 2048;

/**
 * Posts what both channels carry as interleaved 16-bit samples, without a gap. Any message to it
 * asks for the last, unfilled block; it is followed by `null`, and nothing comes after that.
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
    // A source that is silent or gone has no channels; time goes on all the same.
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
    const block = this.#block.slice(0, this.#filled);
    this.#filled = 0;
    this.port.postMessage(block, [block.buffer]);
  }
}

registerProcessor('recorder', Recorder);
