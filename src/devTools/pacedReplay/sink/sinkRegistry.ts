import type { BakeoffSink } from './bakeoffSink.ts';

const factories = new Map<string, () => BakeoffSink>();

/** Replaces an earlier one with the same name. */
export function registerSink(approach: string, factory: () => BakeoffSink): void {
  factories.set(approach, factory);
}

export function hasSink(approach: string): boolean {
  return factories.has(approach);
}

/** Returns a new sink, which serves one meeting. Throws for an unknown approach. */
export function createSink(approach: string): BakeoffSink {
  const factory = factories.get(approach);
  if (!factory) {
    throw new Error(
      `No sink registered for approach "${approach}". The build agent must call registerSink('${approach}', …) (the shared harness ships no real sink).`,
    );
  }
  return factory();
}

export function clearSinks(): void {
  factories.clear();
}
