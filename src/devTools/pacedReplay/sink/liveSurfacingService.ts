import type { SurfacingCardPayload } from '../../../data/memory/card.ts';
import type { CorpusMeta } from '../../../data/recording/corpusBundle.ts';
import { cutText } from '../../../shared/text.ts';
import type { BakeoffSessionEvent, BakeoffTelemetryEmit, BakeoffUsage } from './bakeoffSink.ts';
import { FusedSink, type FusedSinkOptions } from './fusedSink.ts';

/**
 * Has the same form as the events of any surfacing run, so that the page can show the cards. These
 * belong to no run.
 */
export type LiveSurfacingEvent = { readonly timestamp: number } & (
  | { readonly type: 'complete'; readonly data: { readonly card: SurfacingCardPayload } }
  | {
      readonly type: 'error';
      readonly data: { readonly errorCode: 'LIVE_SESSION_CLOSED'; readonly message: string };
    }
);

export interface LiveSurfacingServiceDeps extends Pick<
  FusedSinkOptions,
  'liveConnect' | 'repoServices' | 'connectors' | 'model' | 'toolBudgetMs'
> {
  readonly sendEvent: (event: LiveSurfacingEvent) => void;
  readonly googleApiKey: string;
  readonly onTranscript?: ((text: string, tsMs: number) => void) | undefined;
  readonly onUsage?: ((usage: BakeoffUsage) => void) | undefined;
}

/** A live meeting has no recording to describe. */
const LIVE_META: CorpusMeta = {
  meetingId: 'live',
  userId: 'live',
  capturedAtIso: '',
  durationMs: 0,
  paceBucket: 'steady',
  meetingType: 'live',
};

/**
 * Surfaces cards for one meeting through a single live session, instead of a run for each stretch of
 * talk. Created when the capture starts, fed while it runs, and stopped with it.
 */
export class LiveSurfacingService {
  readonly #deps: LiveSurfacingServiceDeps;
  readonly #sink: FusedSink;
  #started: Promise<void> | undefined;
  #stopped: Promise<void> | undefined;

  constructor(deps: LiveSurfacingServiceDeps) {
    const { liveConnect, repoServices, connectors, model, toolBudgetMs } = deps;
    this.#deps = deps;
    this.#sink = new FusedSink({ liveConnect, repoServices, connectors, model, toolBudgetMs });
  }

  /** Every call returns the result of the first one. */
  start(): Promise<void> {
    this.#started ??= this.#stopped
      ? Promise.reject(new Error('The live session was stopped: start a new one for each meeting.'))
      : this.#sink.start({
          meetingId: 'live',
          userId: 'live',
          meta: LIVE_META,
          googleApiKey: this.#deps.googleApiKey,
          emit: this.#reporter(),
        });
    return this.#started;
  }

  /** 16-bit samples of one channel at 16 kHz, with the caller's time. */
  pushAudio(pcm: Uint8Array, tsMs: number): void {
    if (!this.#stopped) this.#sink.pushAudio(pcm, tsMs);
  }

  pushFrame(jpegBase64: string, tsMs: number): void {
    if (!this.#stopped) this.#sink.pushFrame(jpegBase64, tsMs);
  }

  stop(): Promise<void> {
    this.#stopped ??= this.#sink.stop();
    return this.#stopped;
  }

  #reporter(): BakeoffTelemetryEmit {
    const { sendEvent, onTranscript, onUsage } = this.#deps;
    return {
      card(card, timestamp) {
        note('CARD');
        sendEvent({ type: 'complete', timestamp, data: { card } });
      },
      transcript(text, tsMs) {
        note('TRANSCRIPT');
        onTranscript?.(text, tsMs);
      },
      usage(usage) {
        note(`USAGE in ${usage.inputTokens} out ${usage.outputTokens}`);
        onUsage?.(usage);
      },
      sessionEvent(event) {
        note(`SESSION ${event.type} ${cutText(JSON.stringify(event.meta) ?? '', 220)}`);
        if (!isFatal(event)) return;
        const { message } = event.meta ?? {};
        sendEvent({
          type: 'error',
          timestamp: event.tsMs,
          data: {
            errorCode: 'LIVE_SESSION_CLOSED',
            message: typeof message === 'string' ? message : 'live session closed',
          },
        });
      },
    };
  }
}

/** These lines must never contain words from the meeting. */
const note = (line: string): void => console.log(`[fused-diag] ${line}`);

function isFatal({ type, meta }: BakeoffSessionEvent): boolean {
  return type === 'error' && meta?.['fatal'] === true;
}
