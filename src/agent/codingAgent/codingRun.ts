/** How the sessions and a live run of the coding agent talk to each other. */
import type { CodingStepEvent } from './codingStep.ts';
import type { CodingProgress } from './relayContract.ts';

/** What a session gives a run, and what it hears of it. */
export interface CodingRunRequest {
  /** An existing folder; nothing outside it is changed. */
  readonly worktree: string;
  /** The worktree is a new, empty project. */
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
  /** Each step as it happens. */
  onEvent(event: CodingStepEvent): void;
  /** Each turn that did something, one after the other. The run doesn't wait for it. */
  onTurn(turn: CodingProgress): Promise<void>;
  /** What the run has spent so far, after each answer of the model. */
  readonly onCost?: ((costUsd: number) => void) | undefined;
  /**
   * Waits for the engineer's words, however long. The calls of a turn run together: another question
   * may come while one is open. The run itself gives up waiting when it is stopped.
   */
  ask(question: CodingQuestion): Promise<string>;
  /** Waits for the engineer's tap; several may wait, as with `ask`. */
  approve(approval: CodingApproval): Promise<boolean>;
  /** Hands over what the engineer said since the last call. */
  takeInput(): string[];
}

/** All that a later run knows of the earlier ones. */
export interface ResumeNotes {
  /** The session's steps as text. */
  readonly log: string;
  /** What the worktree holds beside the commit at which the session started. */
  readonly diff: string;
  /** The words that started this run. */
  readonly input?: string | undefined;
}

export interface CodingQuestion {
  readonly question: string;
  /** Short answers to choose from. */
  readonly options?: readonly string[];
  /** What the agent would answer. */
  readonly recommendation?: string;
}

export interface CodingApproval {
  readonly command: string;
  /** Why it isn't simply run. */
  readonly reason: string;
}

export interface CodingRun {
  /** Never rejects. */
  readonly done: Promise<CodingRunOutcome>;
  /** Ends the run at once, with whatever it started; `done` tells when. */
  stop(): void;
}

export interface CodingRunOutcome {
  readonly status: 'finished' | 'stopped' | 'cost-cap' | 'failed';
  /** The agent's last words; empty unless it finished. */
  readonly message: string;
  /** Why it failed, on one line. */
  readonly detail?: string;
  /** This run's alone. */
  readonly costUsd: number;
  /** This run's alone, in order. */
  readonly events: readonly CodingStepEvent[];
  /** The number of the last step, the session's earlier ones included. */
  readonly lastSeq: number;
  readonly modelTurns: number;
}
