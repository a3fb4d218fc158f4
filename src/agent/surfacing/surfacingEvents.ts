import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import type { FailureClass } from '../../shared/llmErrors.ts';
import type { SurfacingTopic } from './surfacingTopic.ts';

/** Why a run failed. Reveals nothing about the meeting. */
type SurfacingErrorCode =
  /** The chosen provider has no key. */
  | 'NO_KEY'
  /** No credit left, or a rejected key. Automatic runs stop until that has changed. */
  | 'CREDITS'
  | 'AUTH'
  | 'RATE_LIMIT'
  | 'MODEL'
  | 'TIMEOUT'
  | 'NETWORK'
  /** Any other failure, while looking for the topic or while making the card. */
  | 'DETECT_THREW'
  | 'QUERY_THREW'
  /** This build lacks Anthropic's agent SDK. */
  | 'SDK_LOAD_FAILED';

export interface SurfacingFailure {
  readonly errorCode: SurfacingErrorCode;
  /** Why the model didn't answer, if it was asked. */
  readonly errorClass?: FailureClass;
  /** Set if another run would pay again for answers that this one has lost. */
  readonly hasCost?: true;
  /** Whose model that was. */
  readonly provider?: ProviderId;
}

/** A card as it is delivered, without the fields that are only stored. */
export interface DeliveredCard {
  readonly card: SurfacingCardPayload;
  /** The id under which it is stored. Missing if it isn't. */
  readonly cardId?: string;
  /** Whether it concerns the engineer. Missing if that wasn't judged. */
  readonly affectsUser?: boolean;
}

/** The steps of a run, in the order in which they can occur. */
export type SurfacingStep =
  | { readonly type: 'detecting_topic' }
  | {
      readonly type: 'topic_detected';
      readonly data: Pick<
        SurfacingTopic,
        'topic' | 'triggerPhrase' | 'affectsUser' | 'directedQuestion'
      >;
    }
  /** The sources are being searched now. */
  | { readonly type: 'surfacing' }
  /** What the engineer can say right away to answer a question, before the card is ready. */
  | { readonly type: 'answer_first'; readonly data: { readonly answer: string } }
  // A run reports one of these three, and then its end.
  | { readonly type: 'surfaced' }
  | { readonly type: 'no_topic' }
  | { readonly type: 'error'; readonly data: SurfacingFailure }
  /** The last step of every run. It has data only if there is a card. */
  | { readonly type: 'complete'; readonly data?: DeliveredCard };

/** A step as the page receives it, in epoch milliseconds. */
export type SurfacingEvent = SurfacingStep & { readonly timestamp: number };

/** Runs overlap, so the page identifies each by the id that it assigned. */
export interface SurfacingEnvelope {
  readonly requestId: string;
  readonly event: SurfacingEvent;
}
