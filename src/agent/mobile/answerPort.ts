import type { UserMemory } from '../../data/memory/memoryManager.ts';
import type { ConsultTraceStepV1, MobileAnswerV1, MobileQuestionV1 } from './relay/protocol.ts';

/** The limit for every answer on every provider, because the next question has to wait for it. */
export const MOBILE_ANSWER_WALL_CLOCK_CAP_MS = 10 * 60_000;

/** The user who asked, with their open memory. */
export type MobileUser = Pick<UserMemory, 'userId' | 'db' | 'store'>;

export interface AnswerHooks {
  /** Called with a tool's full name when it starts. Never gets its arguments. */
  readonly onToolStart: (toolName: string) => void;
  /** Called when a browse starts to wait for the engineer's permission at the computer, and at the end. */
  readonly onPermission?: (isAwaited: boolean) => void;
  /**
   * Returns whether the phone has stopped waiting, or its user isn't signed in any more. Long tools then
   * stop: a browse would ask the next user for consent. If an answer arrives anyway, it is still sent.
   */
  readonly isCancelled: () => boolean;
}

export type MobileAnswerResult =
  | {
      readonly ok: true;
      readonly answer: MobileAnswerV1;
      readonly trace: readonly ConsultTraceStepV1[];
      /** The model answered in prose instead of using the tool for the answer. */
      readonly degraded?: true;
    }
  | { readonly ok: false; readonly errorCode: string };

/**
 * Answers one question completely. Only one runs at a time. It enforces the time limit itself, returns
 * failures as results, and never posts to the relay.
 */
export type AnswerMobileQuestion = (
  question: MobileQuestionV1,
  user: MobileUser,
  hooks: AnswerHooks,
) => Promise<MobileAnswerResult>;
