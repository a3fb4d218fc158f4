/** One step of a coding run: the log keeps it, the local page shows it, the phone gets a digest. */
export type CodingStepEvent = CodingStep & {
  /** Counts on over all runs of a session. */
  readonly seq: number;
  readonly at: string;
};

export type CodingStep =
  | { readonly type: 'message'; readonly text: string }
  /** What the engineer said while the run worked. */
  | { readonly type: 'input'; readonly text: string }
  | LookupStep
  | CommandStep
  | DiffStep
  | { readonly type: 'approval'; readonly command: string; readonly approved: boolean }
  | { readonly type: 'question'; readonly question: string; readonly answer: string }
  | {
      readonly type: 'commit';
      readonly message: string;
      readonly sha: string;
      readonly files: number;
    };

/** Something looked up in tickets, pages or meetings. */
export interface LookupStep {
  readonly type: 'lookup';
  /** Without the prefix of tool names. */
  readonly tool: string;
  readonly query: string;
  readonly ok: boolean;
  /** It worked and found nothing. */
  readonly empty?: true;
  readonly resultChars: number;
}

export interface CommandStep {
  readonly type: 'command';
  readonly cmd: string;
  readonly exitCode: number;
  /** The beginning of the output, or why the command wasn't run. */
  readonly outputHead: string;
  /** The sandbox refused something. */
  readonly sandboxDenied?: true;
}

/**
 * A changed file, told in one of four ways: `summary` for a lockfile; `patch`; the `oldString` and
 * `newString` of an edit; or `created` with the beginning of a new file as `newString`.
 */
export interface DiffStep {
  readonly type: 'diff_block';
  /** As git names it, from the worktree's root. */
  readonly file: string;
  readonly source: 'bash' | 'edit' | 'write';
  readonly summary?: string;
  readonly patch?: string;
  readonly oldString?: string;
  readonly newString?: string;
  readonly created?: true;
  /** How many lines were left out at the end. */
  readonly truncatedLines?: number;
}
