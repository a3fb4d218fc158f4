/**
 * One step of a coding run. The log stores it, the local page shows it, and the phone gets a summary.
 */
export type CodingStepEvent = CodingStep & {
  /** Counts on across all runs of a session. */
  readonly seq: number;
  readonly at: string;
};

export type CodingStep =
  | {
      readonly type: 'message';
      readonly text: string;
      /** The program says this, not the agent: for example, that a submodule is empty. */
      readonly isNote?: true;
    }
  /** What the engineer said while the run was working. */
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
  /** Without the prefix that all tool names have. */
  readonly tool: string;
  readonly query: string;
  readonly ok: boolean;
  /** The lookup worked, but found nothing. */
  readonly empty?: true;
  readonly resultChars: number;
}

export const NOT_RUN = 'not run: ';
/** The exit code of a command that took too long, as `timeout` returns it too. */
export const TIMED_OUT = 124;

export interface CommandStep {
  readonly type: 'command';
  readonly cmd: string;
  readonly exitCode: number;
  /** The exit codes of all programs in the last pipeline, if one of them runs tests. */
  readonly pipeStatus?: readonly number[];
  /** The start of the output, or, after `NOT_RUN`, why the command wasn't run. */
  readonly outputHead: string;
  /** The sandbox refused something. */
  readonly sandboxDenied?: true;
}

/**
 * A changed file, in one of four forms: `summary` for a lockfile, `patch`, the `oldString` and
 * `newString` of an edit, or `created` with the start of a new file as `newString`.
 */
export interface DiffStep {
  readonly type: 'diff_block';
  /** The path from the worktree's root, as git names it. With `moreFiles`, it says how many there are. */
  readonly file: string;
  /** After the first files that a command has changed, one step stands for this number of others. */
  readonly moreFiles?: number;
  readonly source: 'bash' | 'edit' | 'write';
  readonly summary?: string;
  readonly patch?: string;
  readonly oldString?: string;
  readonly newString?: string;
  readonly created?: true;
  /** How many lines were cut off at the end. */
  readonly truncatedLines?: number;
}
