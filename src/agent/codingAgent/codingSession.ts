/** What is kept of the coding sessions: `store.ts` writes it, everybody else reads it. */

import type { UserId } from '../../shared/ids.ts';

/** A worktree of a connected repository, or a new project of its own. */
export type CodingTarget = 'repo' | 'scratch';

/** Where the engineer asked. */
export type CodingOrigin = 'phone' | 'desk';

/** `closed` never started and is only ever read from older files. */
export type CodingSessionState =
  | 'running'
  | 'waiting'
  | 'interrupted'
  | 'review'
  | 'handed-off'
  | 'closed';

export interface CodingSessionRecord {
  readonly ref: string;
  readonly origin: CodingOrigin;
  /**
   * The account under which the session was started; null when nobody was signed in. Nobody else's
   * phone and agents get to know of it.
   */
  readonly userId?: UserId | null;
  /** In capitals. */
  readonly ticketKey: string | null;
  readonly title: string;
  /** The engineer's words. */
  readonly request: string;
  readonly target: CodingTarget;
  /** The connected repository; null for a new project. */
  readonly repoPath: string | null;
  readonly worktreeName: string;
  /** Where the session's files are. */
  readonly worktreePath: string;
  readonly branch: string;
  /** The commit at which the worktree started, when it could be read. */
  readonly baseSha: string | null;
  readonly state: CodingSessionState;
  /** Over all runs. */
  readonly costUsd: number;
  /** The number of the last step in the session's log; 0 before the first. */
  readonly lastSeq: number;
  readonly createdAt: string;
  readonly updatedAt: string;
  /** How the last run ended when it didn't finish. */
  readonly endNote?: string | null;
}

/** A prepared request that waits for the engineer's tap on Start. */
export interface CodingDraft {
  /** The future session's. */
  readonly ref: string;
  readonly origin: CodingOrigin;
  /** The account under which it was asked for; null when nobody was signed in. */
  readonly userId?: UserId | null;
  readonly ticketKey: string | null;
  /** Empty without a ticket. */
  readonly ticketSummary: string;
  readonly request: string;
  readonly target: CodingTarget;
  readonly repoPath: string | null;
  readonly targetName: string;
  readonly worktreeName: string;
  /** The plan that the engineer is shown. */
  readonly brief: string;
  readonly conversation?: ConversationRef;
  readonly createdAt: string;
}

/** The phone's conversation in which a request came up. */
export interface ConversationRef {
  readonly id: string;
  readonly turns: number;
}

export interface CodingSettings {
  readonly enabled: boolean;
  /** From the issue tracker's project key to the folder of its repository. */
  readonly repoMap: Readonly<Record<string, string>>;
}
