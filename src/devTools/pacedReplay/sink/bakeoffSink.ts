import type { SurfacingCardPayload } from '../../../data/memory/card.ts';
import type { CorpusMeta } from '../../../data/recording/corpusBundle.ts';
import type { MeetingId, UserId } from '../../../shared/ids.ts';

/**
 * One way of turning a meeting's sound and pictures into cards. Each instance hears one meeting. Times
 * are the caller's, in milliseconds, and everything is reported with the time of the latest push.
 */
export interface BakeoffSink {
  readonly approach: string;
  /** Awaited before the first push. */
  start(context: BakeoffSinkContext): Promise<void>;
  /** 16-bit little-endian samples of one channel at 16 kHz. */
  pushAudio(pcm: Uint8Array, tsMs: number): void;
  pushFrame(jpegBase64: string, tsMs: number): void;
  /** The last call. What was under way may still be reported until it ends. */
  stop(): Promise<void>;
}

export interface BakeoffSinkContext {
  readonly meetingId: MeetingId;
  readonly userId: UserId;
  readonly meta: CorpusMeta;
  readonly googleApiKey: string;
  readonly emit: BakeoffTelemetryEmit;
}

/** Where a sink tells what happened. Whoever listens measures and prices. */
export interface BakeoffTelemetryEmit {
  card(card: SurfacingCardPayload, tsMs: number): void;
  /** Channel 1 is the engineer. */
  transcript(text: string, tsMs: number, channel?: number): void;
  /** One call of a model. */
  usage(usage: BakeoffUsage): void;
  sessionEvent(event: BakeoffSessionEvent): void;
}

export interface BakeoffUsage {
  readonly model: string;
  /** Without those that came from a cache. */
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly cacheReadInputTokens?: number;
  readonly cacheCreationInputTokens?: number;
}

export interface BakeoffSessionEvent {
  /** "connect", "reconnect", "go_away", "error", "tool_call" or "drop", for the one sink there is. */
  readonly type: string;
  readonly tsMs: number;
  /** An error with `fatal` true ends the work of the sink. */
  readonly meta?: Readonly<Record<string, unknown>>;
}
