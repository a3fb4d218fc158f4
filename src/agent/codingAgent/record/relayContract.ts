/** The rows through which the desktop and the engineer's phone talk about coding sessions. */
import type { UnknownRecord } from '../../../shared/input.ts';

export const PHONE_EVENT_TYPES = ['start', 'reply', 'interrupt'] as const;

export const DESKTOP_EVENT_TYPES = [
  'confirm',
  'progress',
  'question',
  'permission',
  'permission-cleared',
  'done',
  'interrupted',
  'handed-off',
] as const;

export type PhoneEventType = (typeof PHONE_EVENT_TYPES)[number];
export type DesktopEventType = (typeof DESKTOP_EVENT_TYPES)[number];

/**
 * Whether a run is active once there is a row of this type. Undefined if that is as it was before. Any
 * other type comes from a newer version.
 */
export const HAS_RUN: Readonly<Record<PhoneEventType | DesktopEventType, boolean | undefined>> = {
  start: false,
  reply: undefined,
  interrupt: false,
  confirm: false,
  progress: true,
  question: true,
  permission: true,
  'permission-cleared': undefined,
  done: false,
  interrupted: false,
  'handed-off': false,
};

/** Why a run ended before it was finished. */
export type InterruptedReason =
  | 'stopped'
  | 'cost-cap'
  | 'failed'
  /** The program ended. */
  | 'kelvo-restarted';

/** A row as the desktop writes it. */
export interface DesktopRow {
  /** Stays the same if the row is sent again, so that the relay can tell that it has it. */
  readonly clientId: string;
  readonly sessionRef: string;
  readonly type: DesktopEventType;
  readonly data: UnknownRecord;
}

/**
 * The desktop's rows that the phone answers on the row itself. A question is answered with a `reply`.
 */
export const RESPONDABLE_TYPES = ['confirm', 'permission'] as const;

/** A row as the relay hands it out. `data` and `response` are outside input. */
export interface CodingAgentEvent {
  readonly id: string;
  /** "phone" or "desktop". */
  readonly from: string;
  readonly sessionRef: string;
  readonly type: string;
  readonly data: UnknownRecord;
  /** What the other side wrote on the row. Only the first response is kept. */
  readonly response?: UnknownRecord;
}

/** How many changed files a `progress` row lists. The others are only counted. */
export const CODING_DIFF_BLOCKS_PER_EVENT = 4;
export const CODING_DIFF_LINES_PER_BLOCK = 40;
/** What a message is shortened to. */
export const CODING_TEXT_CHARS = 4_000;

/** One turn of a run, as the phone shows it. */
export interface CodingProgress {
  readonly steps: readonly CodingProgressStep[];
  /** The number of changed files that aren't in `steps`. */
  readonly moreFiles?: number;
}

export type CodingProgressStep =
  | { readonly kind: 'message' | 'input'; readonly text: string }
  | {
      readonly kind: 'lookup';
      readonly tool: string;
      readonly query: string;
      readonly result: 'found' | 'empty' | 'failed';
    }
  | { readonly kind: 'command'; readonly cmd: string; readonly exitCode: number }
  | {
      readonly kind: 'commit';
      readonly sha: string;
      readonly message: string;
      readonly files: number;
    }
  | { readonly kind: 'approval'; readonly command: string; readonly approved: boolean }
  | ProgressDiff;

/** Has either `summary` or `lines`, or neither if the change has no lines. */
export interface ProgressDiff {
  readonly kind: 'diff';
  readonly file: string;
  readonly created?: true;
  readonly summary?: string;
  readonly lines?: readonly string[];
  readonly moreLines?: number;
}
