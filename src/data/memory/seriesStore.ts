import type { MeetingId, UserId } from '../../shared/ids.ts';
import { prepared } from '../../shared/sqlite.ts';
import type { LocalStore } from './localStore.ts';
import { payloadMember } from './schema.ts';

/** What the page knows of the calendar event behind a meeting. */
export interface SeriesFields {
  readonly title?: string | undefined;
  /** Null when the event does not recur. */
  readonly seriesMasterId?: string | null | undefined;
  readonly startedAt?: string | undefined;
}

/** One time that a recurring meeting met. */
export interface MeetingSeriesInstance {
  readonly meetingId: MeetingId;
  readonly title: string;
  /** The calendar's id of the series. */
  readonly seriesMasterId: string;
  /** ISO 8601. */
  readonly startedAt: string;
}

export const SERIES_RECORD_TYPE = 'meeting_series_instance';

/** A blank series or meeting id stores nothing. */
export async function saveMeetingSeriesInstance(
  store: LocalStore,
  userId: UserId,
  instance: MeetingSeriesInstance,
): Promise<void> {
  if (!instance.seriesMasterId?.trim() || !instance.meetingId?.trim()) return;
  store.append({ recordType: SERIES_RECORD_TYPE, userId, payload: instance });
}

/**
 * The last instance of the series that started before the given time; of two with one start, the
 * one saved later. Times are compared as texts, so both need the same ISO form.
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
