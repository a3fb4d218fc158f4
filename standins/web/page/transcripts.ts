import { openDatabase, resultOf } from './database.ts';
import { note } from './ui.ts';

export interface Line {
  /** Empty when nobody could tell. */
  readonly speaker: string;
  readonly text: string;
  /** The engineer said it. */
  readonly mine: boolean;
  readonly atMs: number;
  /** A name that the model gave and the voice contradicts. */
  readonly withheld?: string;
}

/** What the program noticed in one part of a meeting. */
export interface Notice {
  readonly kind: 'topic' | 'question';
  readonly text: string;
  /** The words that led to it, where they aren't the text itself. */
  readonly said?: string;
}

export interface Part {
  readonly startMs: number;
  readonly lines: readonly Line[];
  readonly notice?: Notice;
}

export interface Meeting {
  readonly id: string;
  readonly startedAt: number;
  endedAt?: number;
  /** What the calendar knows of it. */
  event?: CalendarMeeting;
  /** In the order in which they were spoken. */
  readonly parts: Part[];
}

/** The event of the calendar that a meeting is. */
export interface CalendarMeeting {
  readonly title: string;
  /** None when it doesn't recur. */
  readonly seriesMasterId: string | null;
  /** When it should begin, whenever its recording did: ISO 8601. */
  readonly startedAt?: string;
}

/** Nothing was said, or nothing of it is written down yet. */
export function isWordless({ parts }: Meeting): boolean {
  return parts.every(({ lines }) => lines.length === 0);
}

const MAX_MEETINGS = 30;

/** This page's own copies of the latest transcripts: the program lends no operation that reads one. */
export interface Transcripts {
  /** Newest first. */
  list(): Meeting[];
  get(id: string): Meeting | undefined;
  /** A meeting without a word isn't kept. */
  save(meeting: Meeting): void;
}

const MEETINGS = 'meetings';

/**
 * Not in the page's local storage: the browser writes that one down late, and the later the more there
 * is of it. After a crash, the last hour of a long meeting would be missing.
 */
export async function openTranscripts(userId: string): Promise<Transcripts> {
  const database = openDatabase(`kelvo.transcripts.${userId}`, MEETINGS);
  const change = async (task: (meetings: IDBObjectStore) => void): Promise<void> => {
    const transaction = (await database()).transaction(MEETINGS, 'readwrite');
    task(transaction.objectStore(MEETINGS));
    // Also for a page that is closed right after it.
    transaction.commit();
  };
  const load = async (): Promise<Meeting[]> => {
    const store = (await database()).transaction(MEETINGS).objectStore(MEETINGS);
    return (await resultOf(store.getAll())) as Meeting[];
  };
  const meetings = new Map((await load().catch(() => [])).map((meeting) => [meeting.id, meeting]));
  const list = (): Meeting[] =>
    [...meetings.values()].toSorted((a, b) => b.startedAt - a.startedAt);

  return {
    list,
    get: (id) => meetings.get(id),
    save(meeting) {
      if (isWordless(meeting)) return;
      meetings.set(meeting.id, meeting);
      const forgotten = list().slice(MAX_MEETINGS);
      for (const { id } of forgotten) meetings.delete(id);
      change((store) => {
        store.put(meeting, meeting.id);
        for (const { id } of forgotten) store.delete(id);
      }).catch(note);
    },
  };
}
