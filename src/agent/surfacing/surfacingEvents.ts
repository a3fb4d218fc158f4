import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import type { FailureClass } from '../../shared/llmErrors.ts';
import type { SurfacingTopic } from './surfacingTopic.ts';

/** Why a run failed. Says nothing of the meeting. */
export type SurfacingErrorCode =
  /** The chosen provider has no key. */
  | 'NO_KEY'
  /** Out of credit, or a refused key: runs that nobody asked for stop until that has changed. */
  | 'CREDITS'
  | 'AUTH'
  | 'RATE_LIMIT'
  | 'MODEL'
  | 'TIMEOUT'
  | 'NETWORK'
  /** Anything else, while the topic was looked for or while the card was made. */
  | 'DETECT_THREW'
  | 'QUERY_THREW'
  /** Anthropic's agent SDK is not in this build. */
  | 'SDK_LOAD_FAILED';

export interface SurfacingFailure {
  readonly errorCode: SurfacingErrorCode;
  /** Why the model gave no answer, where it was asked. */
  readonly errorClass?: FailureClass;
}

/** A card as it arrives, without what is only stored with it. */
export interface DeliveredCard {
  readonly card: SurfacingCardPayload;
  /** Under which it is stored; absent when it isn't. */
  readonly cardId?: string;
  /** Whether it concerns the engineer; absent when that wasn't judged. */
  readonly affectsUser?: boolean;
}

/** The steps of one run, in the order in which they can come. */
export type SurfacingStep =
  | { readonly type: 'detecting_topic' }
  | {
      readonly type: 'topic_detected';
      readonly data: Pick<
        SurfacingTopic,
        'topic' | 'triggerPhrase' | 'affectsUser' | 'directedQuestion'
      >;
    }
  /** The sources are being asked now. */
  | { readonly type: 'surfacing' }
  /** What the engineer can say at once to a question, before the card is there. */
  | { readonly type: 'answer_first'; readonly data: { readonly answer: string } }
  // One of these three, and then the end.
  | { readonly type: 'surfaced' }
  | { readonly type: 'no_topic' }
  | { readonly type: 'error'; readonly data: SurfacingFailure }
  /** Every run's last one. It has data just when there is a card. */
  | { readonly type: 'complete'; readonly data?: DeliveredCard };

/** One step as the page is told of it, in epoch milliseconds. */
export type SurfacingEvent = SurfacingStep & { readonly timestamp: number };

/** Runs overlap: the page knows each by the id that it gave it. */
export interface SurfacingEnvelope {
  readonly requestId: string;
  readonly event: SurfacingEvent;
}
