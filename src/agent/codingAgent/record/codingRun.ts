/** How the sessions and an active run of the coding agent talk to each other. */
import type { CodingStepEvent } from './codingStep.ts';
import type { CodingProgress, InterruptedReason } from './relayContract.ts';

/** Returns the engineer's request if they only name a ticket. */
export const requestFor = (ticketKey: string): string => `Do ${ticketKey}.`;

/** What a session provides to a run, and the functions through which the run reports back. */
export interface CodingRunRequest {
  /** An existing folder. Nothing outside it is changed. */
  readonly worktree: string;
  /** Whether the worktree is a new, empty project. */
  readonly scratch: boolean;
  /** The engineer's words. */
  readonly request: string;
  readonly ticketKey?: string | null | undefined;
  /** For every run of a session but the first. */
  readonly resume?: ResumeNotes | undefined;
  /** The number of the session's last step. */
  readonly startSeq: number;
  /** The search path of the engineer's own terminal. */
  readonly shellPath?: string | undefined;
  /** Called for each step as it happens. */
  onEvent(event: CodingStepEvent): void;
  /** Called for each turn that did something, one after the other. The run doesn't wait for it. */
  onTurn(turn: CodingProgress): Promise<void>;
  /** Called after each of the model's answers with the run's total cost so far. */
  readonly onCost?: ((costUsd: number) => void) | undefined;
  /**
   * Waits for the engineer's answer, however long that takes. The calls of a turn run in parallel, so
   * another question may arrive while one is open. The run itself gives up waiting when it is stopped.
   */
  ask(question: CodingQuestion): Promise<string>;
  /** Waits for the engineer's decision. Several approvals may be waiting, as with `ask`. */
  approve(approval: CodingApproval): Promise<boolean>;
  /** Returns what the engineer has said since the last call. */
  takeInput(): string[];
}

/** Everything that a later run knows about the earlier ones. */
export interface ResumeNotes {
  /** The session's steps as text. */
  readonly log: string;
  /** The session's own changes that its base branch doesn't have yet. */
  readonly diff: string;
  /** The words that started this run. */
  readonly input?: string | undefined;
}

export interface CodingQuestion {
  readonly question: string;
  /** Short answers to choose from. */
  readonly options?: readonly string[];
  /** What the agent itself would answer. */
  readonly recommendation?: string;
}

export interface CodingApproval {
  readonly command: string;
  /** Why the command isn't simply run. */
  readonly reason: string;
}

export interface CodingRun {
  /** Never rejects. */
  readonly done: Promise<CodingRunOutcome>;
  /** Ends the run immediately, with everything it started. `done` resolves once that has happened. */
  stop(): void;
}

export interface CodingRunOutcome {
  readonly status: 'finished' | Exclude<InterruptedReason, 'kelvo-restarted'>;
  /** The agent's last message. Empty unless the run finished. */
  readonly message: string;
  /** Why the run failed, on one line. */
  readonly detail?: string;
  /** What this run alone has cost. */
  readonly costUsd: number;
  /** The steps of this run alone, in order. */
  readonly events: readonly CodingStepEvent[];
  /** The number of the last step, counted over the whole session. */
  readonly lastSeq: number;
  readonly modelTurns: number;
}
