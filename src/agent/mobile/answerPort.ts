import type { UserMemory } from '../../data/memory/memoryManager.ts';
import type { ConsultTraceStepV1, MobileAnswerV1, MobileQuestionV1 } from './relay/protocol.ts';

/** Every answer ends within this, whichever provider gives it: the next question waits for it. */
export const MOBILE_ANSWER_WALL_CLOCK_CAP_MS = 10 * 60_000;

/** Whose question it is, with that user's open memory. */
export type MobileUser = Pick<UserMemory, 'userId' | 'db' | 'store'>;

export interface AnswerHooks {
  /** Called with a tool's full name as it starts; never with its arguments. */
  readonly onToolStart: (toolName: string) => void;
  /** The phone no longer waits: long tools stop. An answer that comes all the same is still sent. */
  readonly isCancelled: () => boolean;
}

export type MobileAnswerResult =
  | {
      readonly ok: true;
      readonly answer: MobileAnswerV1;
      readonly trace: readonly ConsultTraceStepV1[];
      /** The model answered in prose, not through the answer's own tool. */
      readonly degraded?: true;
    }
  | { readonly ok: false; readonly errorCode: string };

/**
 * Answers one question in full. One runs at a time. It keeps the time limit itself, and a failure is a
 * result; it never posts to the relay.
 */
export type AnswerMobileQuestion = (
  question: MobileQuestionV1,
  user: MobileUser,
  hooks: AnswerHooks,
) => Promise<MobileAnswerResult>;
