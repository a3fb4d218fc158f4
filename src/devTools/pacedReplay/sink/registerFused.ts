import { FusedSink } from './fusedSink.ts';
import { registerSink } from './sinkRegistry.ts';

/** Makes the live session one of the approaches that can be replayed. */
export function registerFused(): void {
  registerSink('fused', () => new FusedSink());
}
