/*
 * Logs each call in order and, once audio reaches a configured time, emits one usage figure and
 * one card through the context that `start` stored.
 */
import type { BakeoffSink, BakeoffSinkContext } from './bakeoffSink.ts';

type SinkCall =
  | { readonly kind: 'start' | 'stop' }
  | { readonly kind: 'audio' | 'frame'; readonly tsMs: number; readonly bytes: number };

/** Stands in for an approach, without a model. It records what it receives and reports one card. */
export class MockSink implements BakeoffSink {
  readonly approach: string;
  readonly calls: SinkCall[] = [];
  context: BakeoffSinkContext | undefined;
  #emitCardAtTsMs: number | undefined;

  constructor(options: { approach?: string; emitCardAtTsMs?: number } = {}) {
    this.approach = options.approach ?? 'decoupled';
    this.#emitCardAtTsMs = options.emitCardAtTsMs;
  }

  async start(context: BakeoffSinkContext): Promise<void> {
    this.context = context;
    this.calls.push({ kind: 'start' });
  }

  pushAudio(pcm: Uint8Array, tsMs: number): void {
    this.calls.push({ kind: 'audio', tsMs, bytes: pcm.length });
    // Without a configured time nothing is emitted. With 5000, audio at 4000 is only recorded, and
    // audio at 5000 or later emits.
    if (!this.context || this.#emitCardAtTsMs === undefined || tsMs < this.#emitCardAtTsMs) return;
    // Cleared first, so later audio, which is also past the time, doesn't emit a second card.
    this.#emitCardAtTsMs = undefined;
    const { emit } = this.context;
    emit.usage({ model: 'gemini-3.5-flash', inputTokens: 1000, outputTokens: 200 });
    const sections = [{ items: ['mock item'] }];
    emit.card({ type: 'context', title: 'Mock surfaced card', sections }, tsMs);
  }

  pushFrame(jpegBase64: string, tsMs: number): void {
    // This counts base64 characters, about 4 for every 3 bytes of the image.
    this.calls.push({ kind: 'frame', tsMs, bytes: jpegBase64.length });
  }

  async stop(): Promise<void> {
    this.calls.push({ kind: 'stop' });
  }
}
