/**
 * One content-free event: counts, durations, ids, codes and model names, never text that a person
 * said or wrote.
 */
export interface TelemetryEvent {
  readonly kind: string;
  readonly [field: string]: unknown;
}

/** Where events go. An emit never fails; callers may leave it unawaited. */
export interface TelemetrySink {
  emit(event: TelemetryEvent): Promise<void>;
}
