import type { MeetingListRow } from '../../../src/data/memory/analysisStore.ts';
import type { MeetingId } from '../../../src/shared/ids.ts';
import { call } from '../bridge.ts';
import type { Session } from '../session.ts';
import type { Outline, Transcripts } from '../transcripts.ts';

/** A meeting in the list. It has a transcript on this page, a summary, or both. */
export interface Entry {
  readonly id: MeetingId;
  readonly startedAt: number;
  /** The calendar's title. */
  readonly title: string | undefined;
  /** What this page knows about it, if it has the transcript. */
  readonly heard: Outline | undefined;
  readonly row: MeetingListRow | undefined;
}

/** Newest first. */
export async function loadEntries(
  { bridge, account }: Session,
  transcripts: Transcripts,
): Promise<Entry[]> {
  const kept = transcripts.outlines();
  const { meetings } = await call(bridge.meetings.list(account.id)).catch((error: unknown) => {
    if (kept.length === 0) throw error;
    return { meetings: [] };
  });
  const summaries = new Map(meetings.map((row) => [row.meetingId, row]));
  const entries = kept.map((heard): Entry => {
    const { id, startedAt, event } = heard;
    const row = summaries.get(id);
    summaries.delete(id);
    return { id, startedAt, title: event?.title, heard, row };
  });
  for (const [id, row] of summaries) {
    const startedAt = Date.parse(row.createdAt);
    entries.push({ id, startedAt, title: undefined, heard: undefined, row });
  }
  return entries.toSorted((one, other) => other.startedAt - one.startedAt);
}

const NAMES = new Intl.ListFormat('en', { type: 'conjunction' });

/** Returns the names of the others who were heard. */
export function withWhom({ others }: Outline): string {
  return others.length === 0 ? '' : `with ${NAMES.format(others)}`;
}
