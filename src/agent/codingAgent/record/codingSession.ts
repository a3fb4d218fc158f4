/** The stored data of the coding sessions. `store.ts` writes it, and everything else only reads it. */

import type { UserId } from '../../../shared/ids.ts';

/** A worktree of a mapped repository, or a new project. */
export type CodingTarget = 'repo' | 'scratch';

/** Where the engineer made the request. */
export type CodingOrigin = 'phone' | 'desk';

/** `closed` sessions never started, and only exist in older files. */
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
   * The account that started the session, or null if nobody was signed in. No other account's phone or
   * agents learn about it.
   */
  readonly userId?: UserId | null;
  /** In capitals. */
  readonly ticketKey: string | null;
  readonly title: string;
  /** The engineer's words. */
  readonly request: string;
  readonly target: CodingTarget;
  /** The mapped repository, or null for a new project. */
  readonly repoPath: string | null;
  readonly worktreeName: string;
  /** Where the session's files are. */
  readonly worktreePath: string;
  readonly branch: string;
  /** The worktree's commit while no branch is checked out there. */
  readonly detachedAt?: string | null;
  /** The commit at which the worktree started, if it could be read. */
  readonly baseSha: string | null;
  /** The repository's branch from which it started. Older sessions and new projects have none. */
  readonly baseBranch?: string | undefined;
  /**
   * The submodules that were there at the start, the outer ones first. Their commits go where this says, and
   * never where a file says that commands can write.
   */
  readonly submodules?: readonly CodingSubmodule[];
  readonly state: CodingSessionState;
  /** The total of all runs. */
  readonly costUsd: number;
  /** The number of the last step in the session's log, or 0 before the first. */
  readonly lastSeq: number;
  readonly createdAt: string;
  readonly updatedAt: string;
  /** How the last run ended, if it didn't finish. */
  readonly endNote?: string | null;
  /** What the run asks the engineer, with the options. Left here if the run ends without an answer. */
  readonly openQuestion?: string | null;
}

/** Returns where a session's commits go. */
export const branchLabel = ({
  branch,
  detachedAt,
}: Pick<CodingSessionRecord, 'branch' | 'detachedAt'>): string =>
  detachedAt ? 'on no branch' : `branch ${branch}`;

/** A submodule of a session's worktree, which has a repository of its own there. */
export interface CodingSubmodule {
  /** Its folder in the worktree. */
  readonly path: string;
  /** Its repository, seen from the folder in which git keeps what belongs to the worktree. */
  readonly repository: string;
  /** The engineer's own repository of it. A relative path begins at the git folder that they have mapped. */
  readonly original: string;
}

/** A prepared request that waits for the engineer to press Start. */
export interface CodingDraft {
  /** The ref that the session will have. */
  readonly ref: string;
  readonly origin: CodingOrigin;
  /** The account that made the request, or null if nobody was signed in. */
  readonly userId?: UserId | null;
  readonly ticketKey: string | null;
  /** Empty if there is no ticket. */
  readonly ticketSummary: string;
  readonly request: string;
  readonly target: CodingTarget;
  readonly repoPath: string | null;
  readonly targetName: string;
  /** The repository's branch that the plan names. */
  readonly baseBranch?: string | undefined;
  readonly worktreeName: string;
  /** The plan that the engineer sees. */
  readonly brief: string;
  readonly conversation?: ConversationRef;
  readonly createdAt: string;
}

/** The conversation on the phone in which a request came up. */
export interface ConversationRef {
  readonly id: string;
  readonly turns: number;
}

export interface CodingSettings {
  readonly enabled: boolean;
  /**
   * The folders of the repositories that the agent may work in. The key is that of their project in the
   * issue tracker, or a short name in the same form.
   */
  readonly repoMap: Readonly<Record<string, string>>;
}
