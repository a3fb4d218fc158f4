/** What the local page sees of the coding sessions. */
import type { CodingApproval } from '../record/codingRun.ts';
import type { CodingSessionRecord, CodingTarget } from '../record/codingSession.ts';
import type { CodingStepEvent } from '../record/codingStep.ts';

/**
 * What is going to be done, so that the engineer can decide whether to start it. The phone gets this
 * without its `ref`.
 */
export interface CodingConfirmView {
  readonly ref: string;
  /** The engineer's words. */
  readonly request: string;
  /** In capitals. */
  readonly ticketKey: string | null;
  /** Empty if there is no ticket. */
  readonly ticketSummary: string;
  readonly target: CodingTarget;
  /** The name of the repository's folder, or of the new project. */
  readonly targetName: string | null;
  readonly baseBranch: string | null;
  /** The folder that the session will get. */
  readonly worktree: string | null;
  readonly brief: string;
  /** Why it can't start. Fields that are still unknown at that point are null or empty. */
  readonly problem: string | null;
}

export interface CodingSessionView {
  readonly record: CodingSessionRecord;
  readonly running: boolean;
  /** The run was stopped, but hasn't ended yet. */
  readonly stopping: boolean;
  /** The question that the run is waiting for the engineer to answer. */
  readonly question: {
    /** Answers name it. */
    readonly id: string;
    readonly text: string;
    readonly options?: readonly string[];
    readonly recommendation?: string;
  } | null;
  readonly permission: (CodingApproval & { readonly id: string }) | null;
  /** The engineer's words that the run hasn't read yet. */
  readonly queued: readonly string[];
  /** Every step so far. */
  readonly events: readonly CodingStepEvent[];
}

/** The events that are pushed to the page. */
export type CodingPageEvent =
  /** The list or one of the sessions has changed. */
  | { readonly type: 'sessions' }
  /** A session has one more step. */
  | { readonly type: 'session'; readonly ref: string; readonly event: CodingStepEvent };
