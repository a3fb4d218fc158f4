import type { MobileAnswer } from '../../../core/tools/deliveries/mobileAnswer.ts';
import { isRecord, recordsOf, textField } from '../../../shared/input.ts';

/**
 * The records that travel between phone, relay and program. They change only by addition: fields are
 * never dropped or given another type, and readers pass over what they don't know.
 */

/** The relay's mailbox, as routes behind its base address. */
export const PENDING_ROUTE = '/api/mobile/dispatch?status=pending';
export const STATUS_ROUTE = '/api/mobile/dispatch/status';
export const RESPOND_ROUTE = '/api/mobile/dispatch/respond';
export const ACK_ROUTE = '/api/mobile/dispatch/ack';

/** One turn of a conversation on the phone. */
export interface MobileTurnV1 {
  readonly question: string;
  readonly answerMarkdown: string;
}

/** A question that the phone asks. */
export interface MobileQuestionV1 {
  /** Given by the phone. Whoever handles the question twice knows it by this. */
  readonly id: string;
  /** When it was asked, as ISO 8601; empty when the phone didn't say. */
  readonly at: string;
  readonly question: string;
  /** The day of the bundle that the phone had before it, `YYYY-MM-DD`. */
  readonly briefDate: string;
  /** The conversation so far, oldest turn first. */
  readonly history?: readonly MobileTurnV1[];
  /** "conversation" for a turn of a live conversation, which gets another model. */
  readonly source?: string;
  readonly conversationId?: string;
}

/** A question and its answer, settled. */
export interface QaExchangeV1 extends MobileTurnV1 {
  /** The question's own id where the program answered it. */
  readonly id: string;
  readonly briefDate: string;
  readonly at: string;
  readonly spokenAnswer: string;
  /** The phone sent the engineer to the desk for the rest. */
  readonly deferToDesktop: boolean;
  readonly freshnessNote: string;
}

export interface MobileAnswerV1 extends MobileAnswer {
  /** ISO 8601. */
  readonly answeredAt: string;
  /** What the run noted in the engineer's memory; never empty. */
  readonly contextNotes?: readonly string[];
  /** The local model answered. */
  readonly localOnly?: true;
}

/** One tool call of an answer, short enough to lie on the relay. */
export interface ConsultTraceStepV1 {
  /** The tool's full name. */
  readonly tool: string;
  readonly args: string;
  readonly ok: boolean;
  readonly errorCode?: string;
  readonly resultCount?: number;
  readonly resultHead: string;
}

/** Why the pending questions are read. */
export type QuestionDrainTrigger = 'launch' | 'token' | 'poll' | 'ipc' | 'doorbell';

/** The first one on a question claims it, the later ones keep it alive. */
export interface MobileStatusRequestV1 {
  readonly id: string;
  readonly status: 'running';
  readonly trigger: QuestionDrainTrigger;
  /** One of the fixed phrases, never a text of the run. */
  readonly statusNote?: string;
}

export interface MobileRespondRequestV1 {
  readonly id: string;
  readonly answer: MobileAnswerV1;
  readonly trace?: readonly ConsultTraceStepV1[];
}

/** One item of the mailbox. `id` is the relay's own, by which the item is settled. */
export interface MobileDispatchItemV1 {
  readonly id: string;
  readonly kind: string;
  readonly payload: unknown;
}

/** The items of a pending reply; one without an id can't be settled, and its id reads as empty. */
export function readDispatchItems(reply: unknown): MobileDispatchItemV1[] {
  return recordsOf(isRecord(reply) ? reply['items'] : undefined).map((item) => ({
    id: textField(item, 'id') ?? '',
    kind: textField(item, 'kind') ?? '',
    payload: item['payload'],
  }));
}

/** The question in an item's payload; none when it can't be answered. */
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

/** The exchange in an item's payload; none when there is nothing to keep. */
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
