import type { SurfacingCardPayload } from '../../../data/memory/card.ts';
import type { CorpusMeta } from '../../../data/recording/corpusBundle.ts';
import type { MeetingId, UserId } from '../../../shared/ids.ts';

/**
 * A way of turning a meeting's audio and screen frames into cards. Each instance hears one meeting.
 * Times are the caller's, in milliseconds, and every event is reported with the time of the latest
 * push.
 */
export interface BakeoffSink {
  readonly approach: string;
  /** Awaited before the first push. */
  start(context: BakeoffSinkContext): Promise<void>;
  /** 16-bit little-endian samples of one channel at 16 kHz. */
  pushAudio(pcm: Uint8Array, tsMs: number): void;
  pushFrame(jpegBase64: string, tsMs: number): void;
  /** The last call. Work in progress may still be reported until this resolves. */
  stop(): Promise<void>;
}

export interface BakeoffSinkContext {
  readonly meetingId: MeetingId;
  readonly userId: UserId;
  readonly meta: CorpusMeta;
  readonly googleApiKey: string;
  readonly emit: BakeoffTelemetryEmit;
}

/** Where a sink reports what happened. Measuring and pricing is up to the receiver. */
export interface BakeoffTelemetryEmit {
  card(card: SurfacingCardPayload, tsMs: number): void;
  /** Channel 1 is the engineer. */
  transcript(text: string, tsMs: number, channel?: number): void;
  /** Reports one call of a model. */
  usage(usage: BakeoffUsage): void;
  sessionEvent(event: BakeoffSessionEvent): void;
}

export interface BakeoffUsage {
  readonly model: string;
  /** Excludes tokens that were read from a cache. */
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly cacheReadInputTokens?: number;
  readonly cacheCreationInputTokens?: number;
}

export interface BakeoffSessionEvent {
  /** The only sink so far uses "connect", "reconnect", "go_away", "error", "tool_call" and "drop". */
  readonly type: string;
  readonly tsMs: number;
  /** An error with `fatal: true` means that the sink has stopped working. */
  readonly meta?: Readonly<Record<string, unknown>>;
}
