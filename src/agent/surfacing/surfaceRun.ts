import { newRunId } from '../../core/telemetry/runId.ts';
import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import type { TelemetryEvent, TelemetrySink } from '../../shared/telemetry.ts';
import type {
  DeliveredCard,
  SurfacingEvent,
  SurfacingFailure,
  SurfacingStep,
} from './surfacingEvents.ts';

export interface LiveSurfaceResult {
  /** Whether a card was made. */
  readonly topicDetected: boolean;
  readonly card: SurfacingCardPayload | null;
  /** The id under which the card is stored. */
  readonly cardId?: string;
}

type Report = Omit<TelemetryEvent<'live_surface'>, 'kind' | 'ok' | 'topicDetected'>;

export interface SurfaceRunListeners {
  /** Must not throw. */
  readonly onEvent: (event: SurfacingEvent) => void;
  readonly telemetry?: TelemetrySink | undefined;
}

/**
 * How a run reports its progress. Each way to end it notifies the page first, then telemetry, exactly
 * once.
 */
export interface SurfaceRun {
  readonly runId: string;
  readonly startedAt: number;
  /** Returns false if the run is over; the event is then dropped. */
  emit(step: SurfacingStep): boolean;
  deliver(card: DeliveredCard, report: Report): Promise<LiveSurfaceResult>;
  endEmpty(report?: Report): Promise<LiveSurfaceResult>;
  /** Somebody asked, but the model made no card. Saying "nothing was found" would be wrong. */
  endUnanswered(report: Report): Promise<LiveSurfaceResult>;
  fail(failure: SurfacingFailure): Promise<LiveSurfaceResult>;
}

/** `stamps` are added to everything that the run reports at its end. */
export function startSurfaceRun(
  { onEvent, telemetry }: SurfaceRunListeners,
  stamps: Report & { readonly provider: ProviderId },
): SurfaceRun {
  const { provider } = stamps;
  const runId = newRunId();
  const startedAt = Date.now();
  let isOver = false;

  const emit = (step: SurfacingStep): boolean => {
    if (isOver) return false;
    isOver = step.type === 'complete';
    onEvent({ ...step, timestamp: Date.now() });
    return true;
  };
  const report = async (
    outcome: Pick<TelemetryEvent<'live_surface'>, 'ok' | 'topicDetected' | 'errorCode'>,
    more: Report = {},
  ): Promise<void> => {
    const durationMs = Date.now() - startedAt;
    await telemetry?.emit({
      kind: 'live_surface',
      runId,
      ...outcome,
      durationMs,
      ...more,
      ...stamps,
    });
  };

  return {
    runId,
    startedAt,
    emit,
    async deliver(data, more) {
      const { card, cardId } = data;
      emit({ type: 'surfaced' });
      emit({ type: 'complete', data });
      await report({ ok: true, topicDetected: true }, { cardType: card.type, ...more });
      return { topicDetected: true, card, ...(cardId && { cardId }) };
    },
    async endEmpty(more) {
      emit({ type: 'no_topic' });
      emit({ type: 'complete' });
      await report({ ok: true, topicDetected: false }, more);
      return { topicDetected: false, card: null };
    },
    async endUnanswered(more) {
      emit({ type: 'error', data: { errorCode: 'QUERY_THREW', errorClass: 'ERROR', provider } });
      emit({ type: 'complete' });
      await report({ ok: true, topicDetected: false }, more);
      return { topicDetected: false, card: null };
    },
    async fail(failure) {
      emit({ type: 'error', data: { ...failure, provider } });
      emit({ type: 'complete' });
      await report({ ok: false, topicDetected: false, errorCode: failure.errorCode });
      return { topicDetected: false, card: null };
    },
  };
}
