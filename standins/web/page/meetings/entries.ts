/*
 * Merges the transcripts this page keeps with the program's list of summarised meetings, matched
 * by id. A meeting found in both becomes one entry.
 */
import type { MeetingListRow } from '../../../../src/memory/analysisStore.ts';
import { call } from '../bridge.ts';
import type { Session } from '../session.ts';
import type { Meeting, Transcripts } from '../transcripts.ts';

/** A meeting of the list: with a transcript that this page keeps, a summary, or both. */
export interface Entry {
  readonly id: string;
  readonly startedAt: number;
  /** The calendar's. */
  readonly title: string | undefined;
  /**
   * Undefined for a summary whose transcript this page doesn't have.
   */
  readonly transcript: Meeting | undefined;
  readonly row: MeetingListRow | undefined;
}

/** Newest first. */
export async function loadEntries(
  { bridge, account }: Session,
  transcripts: Transcripts,
): Promise<Entry[]> {
  const kept = transcripts.list();
  // If the program's list fails, the kept transcripts are still shown. The error goes on only when
  // there are none, as an empty list would hide it.
  const { meetings } = await call(bridge.meetings.list(account.id)).catch((error: unknown) => {
    if (kept.length === 0) throw error;
    return { meetings: [] };
  });
  // With A and B kept and B and C summarised, A comes from the transcripts, and B and C from the
  // rows.
  const summarised = new Set(meetings.map(({ meetingId }) => meetingId));
  return [
    ...kept
      .filter(({ id }) => !summarised.has(id))
      .map((transcript) => ({ ...transcript, ...titled(transcript), row: undefined })),
    ...meetings.map((row) => {
      const transcript = transcripts.get(row.meetingId);
      // The transcript knows the real start; the row's creation date only stands in for it.
      const startedAt = transcript?.startedAt ?? Date.parse(row.createdAt);
      return { id: row.meetingId, startedAt, ...titled(transcript), row };
    }),
  ].toSorted((one, other) => other.startedAt - one.startedAt);
}

function titled(transcript: Meeting | undefined): Pick<Entry, 'title' | 'transcript'> {
  return { title: transcript?.event?.title, transcript };
}

const NAMES = new Intl.ListFormat('en', { type: 'conjunction' });

/** The others who were heard, by name. */
export function withWhom({ parts }: Meeting): string {
  const others = parts
    .flatMap(({ lines }) => lines)
    .filter(({ mine, speaker }) => !mine && speaker !== '')
    .map(({ speaker }) => speaker);
  // The set removes repeats: lines by Ana, Ben and Ana give "with Ana and Ben".
  return others.length === 0 ? '' : `with ${NAMES.format(new Set(others))}`;
}
