import type { InteractionsDump } from '../../core/run/interactionsDump.ts';
import type { Engine } from '../../core/run/toolRun.ts';
import type { RegistryDeps } from '../../core/tools/toolTypes.ts';
import type { CardContents, StoredCardPayload } from '../../data/memory/card.ts';
import type { CardChatPromptInput } from '../../data/prompts/cardChatPrompt.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import type { MeetingId } from '../../shared/ids.ts';
import type { FailureClass } from '../../shared/llmErrors.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';

export type { CardChatCard, CardChatTurn } from '../../data/prompts/cardChatPrompt.ts';

/** A follow-up on a card: a request for more detail, or a question about it. */
export type CardChatRequest = CardChatPromptInput;

/** What one run needs. */
export interface CardChatDeps {
  readonly engine: Engine;
  readonly systemPrompt: string;
  /** Where the tools look things up. */
  readonly sources: Pick<
    RegistryDeps,
    'meetings' | 'repoServices' | 'connectors' | 'compactRepoMap'
  >;
  readonly telemetry: TelemetrySink;
  readonly interactions: InteractionsDump;
  readonly meetingId?: MeetingId | undefined;
  readonly runId: string;
}

export type CardDetail = Readonly<Pick<CardContents, 'sections' | 'diagrams'>>;

export interface CardMessage extends CardDetail {
  /** The chat bubble above the sections. */
  readonly content: string;
}

export type CardChatErrorCode =
  | 'BAD_REQUEST'
  | 'NO_KEY'
  | 'SDK_LOAD_FAILED'
  | 'CREDITS'
  | 'AUTH'
  | 'RATE_LIMIT'
  | 'MODEL'
  | 'TIMEOUT'
  | 'QUERY_THREW'
  | 'EMIT_MISSING';

export interface CardChatFailure {
  readonly ok: false;
  /** Worded for the page. */
  readonly error: string;
  readonly errorCode: CardChatErrorCode;
  /** Why the model didn't answer, on any provider. */
  readonly errorClass?: FailureClass;
  /** Whose model that was. */
  readonly provider?: ProviderId;
}

interface Answered {
  readonly ok: true;
  /** Why the answer couldn't be stored, if it should have been. */
  readonly notKept?: string;
}

export type CardChatResult =
  | (Answered & {
      readonly mode: 'detail';
      readonly detail: CardDetail;
      /** The engineer's correction of the card. A detail that was made earlier may contradict it. */
      readonly correctedByUser?: StoredCardPayload['correctedByUser'];
    })
  | (Answered & { readonly mode: 'thread'; readonly message: CardMessage })
  | CardChatFailure;
