/** What the local page is shown of the coding sessions. */
import type { CodingApproval } from '../codingRun.ts';
import type { CodingSessionRecord, CodingTarget } from '../codingSession.ts';
import type { CodingStepEvent } from '../codingStep.ts';

/** What is going to be done, for the engineer to start or not. The phone gets it without its `ref`. */
export interface CodingConfirmView {
  readonly ref: string;
  /** The engineer's words. */
  readonly request: string;
  /** In capitals. */
  readonly ticketKey: string | null;
  /** Empty without a ticket. */
  readonly ticketSummary: string;
  readonly target: CodingTarget;
  /** The repository's folder, or the new project's. */
  readonly targetName: string | null;
  readonly baseBranch: string | null;
  /** The folder that the session will get. */
  readonly worktree: string | null;
  readonly brief: string;
  /** Why it can't start; the fields that it left open are null or empty then. */
  readonly problem: string | null;
}

export interface CodingSessionView {
  readonly record: CodingSessionRecord;
  readonly running: boolean;
  /** What the run waits to hear from the engineer. */
  readonly question: {
    readonly text: string;
    readonly options?: readonly string[];
    readonly recommendation?: string;
  } | null;
  readonly permission: CodingApproval | null;
  /** The engineer's words that the run hasn't read yet. */
  readonly queued: readonly string[];
  /** Every step so far. */
  readonly events: readonly CodingStepEvent[];
}

/** What is pushed to the page. */
export type CodingPageEvent =
  /** The list or one of the sessions has changed. */
  | { readonly type: 'sessions' }
  /** A session has made one more step. */
  | { readonly type: 'session'; readonly ref: string; readonly event: CodingStepEvent };
