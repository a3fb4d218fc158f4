import type { MemoryDb } from '../../data/memory/database.ts';
import type { LocalStore } from '../../data/memory/localStore.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import type { UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';

/** Whose archive a run reads. */
export interface MeetingsDeps {
  readonly db: MemoryDb;
  readonly store: LocalStore;
  readonly userId: UserId;
  /** The engineer's name, to recognise their own action items. */
  readonly userName?: string | undefined;
  /**
   * The meeting in which the run takes place. It isn't in the past until it has been written up: its
   * cards are what Kelvo itself said a moment ago, and would come back as a source.
   */
  readonly currentMeeting?: MeetingId | undefined;
}

/** The maximum number of meetings, lines or action items in one result for a model. */
export const MAX_HITS = 20;

/** Runs without a signed-in user, or whose memory couldn't be opened, have no archive. */
export function hasArchive(deps: Partial<MeetingsDeps> | undefined): deps is MeetingsDeps {
  return Boolean(deps?.db && deps.store && deps.userId);
}

export const NO_ARCHIVE: ToolResult = {
  ok: false,
  text: 'The meeting archive is not available in this run.',
};

/** Returns the text argument, trimmed, or an empty string. */
export function textArg(args: UnknownRecord, name: string): string {
  const value = args[name];
  return typeof value === 'string' ? value.trim() : '';
}

/** Returns whether a day is between `dateFrom` and `dateTo`, inclusive. A missing date always is. */
export function isWithinDates(args: UnknownRecord, date: string): boolean {
  const from = textArg(args, 'dateFrom');
  const to = textArg(args, 'dateTo');
  return date === '' || ((from === '' || date >= from) && (to === '' || date <= to));
}

/** Returns a meeting's date as it appears at the start of a line. */
export function dated(date: string): string {
  return `[${date || UNKNOWN_DATE}]`;
}

export const UNKNOWN_DATE = 'unknown date';

export function onOneLine(text: string): string {
  return text.replaceAll(/\s+/g, ' ').trim();
}
