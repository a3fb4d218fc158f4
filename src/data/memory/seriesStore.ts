import type { MeetingId, UserId } from '../../shared/ids.ts';
import { prepared } from '../../shared/sqlite.ts';
import type { LocalStore } from './localStore.ts';
import { payloadMember } from './schema.ts';

/** What the page knows about the calendar event of a meeting. */
export interface SeriesFields {
  readonly title?: string | undefined;
  /** Null if the event doesn't recur. */
  readonly seriesMasterId?: string | null | undefined;
  readonly startedAt?: string | undefined;
}

/** One occurrence of a recurring meeting. */
export interface MeetingSeriesInstance {
  readonly meetingId: MeetingId;
  readonly title: string;
  /** The calendar's id for the series. */
  readonly seriesMasterId: string;
  /** ISO 8601. */
  readonly startedAt: string;
}

export const SERIES_RECORD_TYPE = 'meeting_series_instance';

/** Stores nothing for a blank series or meeting id. */
export async function saveMeetingSeriesInstance(
  store: LocalStore,
  userId: UserId,
  instance: MeetingSeriesInstance,
): Promise<void> {
  if (!instance.seriesMasterId?.trim() || !instance.meetingId?.trim()) return;
  store.append({ recordType: SERIES_RECORD_TYPE, userId, payload: instance });
}

/**
 * Returns the last occurrence of the series that started before the given time. If two have the same
 * start, the one that was saved later. Times are compared as strings, so both need the same ISO form.
 */
export function getPriorSeriesInstance(
  store: LocalStore,
  seriesMasterId: string,
  beforeISO: string,
): (MeetingSeriesInstance & { readonly seq: number }) | null {
  const startedAt = payloadMember('startedAt');
  const row = prepared<[string, string], { payload: string; seq: number }>(
    store.db,
    `SELECT payload, seq FROM memory_records WHERE record_type = '${SERIES_RECORD_TYPE}'
       AND ${payloadMember('seriesMasterId')} = ? AND ${startedAt} < ?
       AND json_type(payload, '$.startedAt') = 'text'
       AND json_type(payload, '$.meetingId') = 'text' AND json_type(payload, '$.title') = 'text'
     ORDER BY ${startedAt} DESC, seq DESC LIMIT 1`,
  ).get(seriesMasterId, beforeISO);
  return row ? { ...(JSON.parse(row.payload) as MeetingSeriesInstance), seq: row.seq } : null;
}
