import type { MeetingId } from '../../shared/ids.ts';

/** Limits which final utterances are read. A missing field doesn't limit them. */
export interface SegmentScope {
  readonly meetingIds?: readonly MeetingId[] | undefined;
  /** Labels exactly as they are stored. */
  readonly speakers?: readonly string[] | undefined;
}

/**
 * Returns the SQL condition for rows of `transcript_segments` in the scope; `scopeValues` returns its
 * parameters.
 */
export function inScope({ meetingIds, speakers }: SegmentScope): string {
  const conditions = ['is_final = 1'];
  if (meetingIds) conditions.push('meeting_id IN (SELECT value FROM json_each(@meetingIds))');
  if (speakers) conditions.push('speaker IN (SELECT value FROM json_each(@speakers))');
  return conditions.join(' AND ');
}

export function scopeValues({ meetingIds = [], speakers = [] }: SegmentScope) {
  return { meetingIds: JSON.stringify(meetingIds), speakers: JSON.stringify(speakers) };
}
