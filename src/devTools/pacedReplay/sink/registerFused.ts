import { FusedSink } from './fusedSink.ts';
import { registerSink } from './sinkRegistry.ts';

/** Registers the live session as an approach that can be replayed. */
export function registerFused(): void {
  registerSink('fused', () => new FusedSink());
}
