import type { MobileAnswer } from '../../../core/tools/deliveries/mobileAnswer.ts';
import { isRecord, recordsOf, textField } from '../../../shared/input.ts';

/**
 * The records exchanged between phone, relay and program. They may only be extended: fields are never
 * removed or given another type, and readers ignore what they don't know.
 */

/** The relay's mailbox, as routes below its base address. */
export const PENDING_ROUTE = '/api/mobile/dispatch?status=pending';
export const STATUS_ROUTE = '/api/mobile/dispatch/status';
export const RESPOND_ROUTE = '/api/mobile/dispatch/respond';
export const ACK_ROUTE = '/api/mobile/dispatch/ack';

/** One turn of a conversation on the phone. */
export interface MobileTurnV1 {
  readonly question: string;
  readonly answerMarkdown: string;
}

/** A question from the phone. */
export interface MobileQuestionV1 {
  /** Assigned by the phone. Lets anybody recognise a question that they have handled before. */
  readonly id: string;
  /** When it was asked, in ISO 8601. Empty if the phone didn't say. */
  readonly at: string;
  readonly question: string;
  /** The day of the bundle that the phone was showing, as `YYYY-MM-DD`. */
  readonly briefDate: string;
  /** The conversation so far, oldest turn first. */
  readonly history?: readonly MobileTurnV1[];
  /** "conversation" for a turn of a live conversation, which gets a different model. */
  readonly source?: string;
  readonly conversationId?: string;
}

/** A question with its final answer. */
export interface QaExchangeV1 extends MobileTurnV1 {
  /** The question's own id, if the program answered it. */
  readonly id: string;
  readonly briefDate: string;
  readonly at: string;
  readonly spokenAnswer: string;
  /** The phone referred the engineer to the desk for the rest. */
  readonly deferToDesktop: boolean;
  readonly freshnessNote: string;
}

export interface MobileAnswerV1 extends MobileAnswer {
  /** ISO 8601. */
  readonly answeredAt: string;
  /** What the run stored in the engineer's memory. Never empty. */
  readonly contextNotes?: readonly string[];
  /** Answered by the local model. */
  readonly localOnly?: true;
}

/** One tool call of an answer, short enough to be stored at the relay. */
export interface ConsultTraceStepV1 {
  /** The tool's full name. */
  readonly tool: string;
  readonly args: string;
  readonly ok: boolean;
  readonly errorCode?: string;
  readonly resultCount?: number;
  readonly resultHead: string;
}

/** Why the pending questions are being read. */
export type QuestionDrainTrigger = 'launch' | 'token' | 'poll' | 'ipc' | 'doorbell';

/** The first one for a question claims it, and later ones keep it alive. */
export interface MobileStatusRequestV1 {
  readonly id: string;
  readonly status: 'running';
  readonly trigger: QuestionDrainTrigger;
  /** One of the fixed phrases, never text from the run. */
  readonly statusNote?: string;
}

export interface MobileRespondRequestV1 {
  readonly id: string;
  readonly answer: MobileAnswerV1;
  readonly trace?: readonly ConsultTraceStepV1[];
}

/** One item in the mailbox. `id` is the relay's own, and is used to settle the item. */
export interface MobileDispatchItemV1 {
  readonly id: string;
  readonly kind: string;
  readonly payload: unknown;
}

/**
 * Returns the items of a reply to the pending route. An item without an id can't be settled, and its id
 * is an empty string.
 */
export function readDispatchItems(reply: unknown): MobileDispatchItemV1[] {
  return recordsOf(isRecord(reply) ? reply['items'] : undefined).map((item) => ({
    id: textField(item, 'id') ?? '',
    kind: textField(item, 'kind') ?? '',
    payload: item['payload'],
  }));
}

/** Returns the question in an item's payload, or undefined if it can't be answered. */
export function readQuestion(payload: unknown): MobileQuestionV1 | undefined {
  const id = textField(payload, 'id');
  const question = textField(payload, 'question');
  const briefDate = textField(payload, 'briefDate');
  if (!id || !question?.trim() || !briefDate) return undefined;
  const history = recordsOf(isRecord(payload) ? payload['history'] : undefined).map((turn) => ({
    question: textField(turn, 'question') ?? '',
    answerMarkdown: textField(turn, 'answerMarkdown') ?? '',
  }));
  const source = textField(payload, 'source');
  const conversationId = textField(payload, 'conversationId');
  return {
    id,
    at: textField(payload, 'at') ?? '',
    question,
    briefDate,
    ...(history.length > 0 && { history }),
    ...(source && { source }),
    ...(conversationId && { conversationId }),
  };
}

/** Returns the exchange in an item's payload, or undefined if there is nothing to store. */
export function readExchange(payload: unknown): QaExchangeV1 | undefined {
  const text = (name: keyof QaExchangeV1) => textField(payload, name);
  const id = text('id');
  const briefDate = text('briefDate');
  const question = text('question');
  const answerMarkdown = text('answerMarkdown');
  if (!id || !briefDate || question === undefined || answerMarkdown === undefined) return undefined;
  return {
    id,
    briefDate,
    at: text('at') ?? '',
    question,
    answerMarkdown,
    spokenAnswer: text('spokenAnswer') ?? '',
    deferToDesktop: isRecord(payload) && payload['deferToDesktop'] === true,
    freshnessNote: text('freshnessNote') ?? '',
  };
}
