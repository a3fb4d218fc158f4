import type { MeetingId } from '../../shared/ids.ts';

/** Narrows reads of final utterances. What is missing doesn't narrow them. */
export interface SegmentScope {
  readonly meetingIds?: readonly MeetingId[] | undefined;
  /** Labels exactly as they are stored. */
  readonly speakers?: readonly string[] | undefined;
}

/** What holds for each row of `transcript_segments` in the scope; `scopeValues` has its parameters. */
export function inScope({ meetingIds, speakers }: SegmentScope): string {
  const conditions = ['is_final = 1'];
  if (meetingIds) conditions.push('meeting_id IN (SELECT value FROM json_each(@meetingIds))');
  if (speakers) conditions.push('speaker IN (SELECT value FROM json_each(@speakers))');
  return conditions.join(' AND ');
}

export function scopeValues({ meetingIds = [], speakers = [] }: SegmentScope) {
  return { meetingIds: JSON.stringify(meetingIds), speakers: JSON.stringify(speakers) };
}
