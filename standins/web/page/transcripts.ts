import { isRecord, parseJson } from '../../../src/shared/input.ts';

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

export function openTranscripts(userId: string): Transcripts {
  const prefix = `kelvo.transcript.${userId}.`;
  const get = (id: string): Meeting | undefined => {
    const stored = parseJson(localStorage.getItem(prefix + id) ?? '');
    return isRecord(stored) && Array.isArray(stored['parts'])
      ? (stored as unknown as Meeting)
      : undefined;
  };
  const list = (): Meeting[] =>
    Object.keys(localStorage)
      .filter((key) => key.startsWith(prefix))
      .flatMap((key) => get(key.slice(prefix.length)) ?? [])
      .toSorted((a, b) => b.startedAt - a.startedAt);
  const forgetOldest = (): boolean => {
    const oldest = list().at(-1);
    if (oldest) localStorage.removeItem(prefix + oldest.id);
    return oldest !== undefined;
  };
  return {
    list,
    get,
    save(meeting) {
      if (isWordless(meeting)) return;
      const text = JSON.stringify(meeting);
      if (localStorage.getItem(prefix + meeting.id) === null && list().length >= MAX_MEETINGS) {
        forgetOldest();
      }
      for (;;) {
        try {
          localStorage.setItem(prefix + meeting.id, text);
          return;
        } catch {
          // Full: the program's memory keeps every meeting, this page the latest ones.
          if (!forgetOldest()) return;
        }
      }
    },
  };
}
