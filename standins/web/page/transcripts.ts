import { isNobodysName } from '../../../src/agent/asr/nameResolution/anonymousLabels.ts';
import type { MeetingId, UserId } from '../../../src/shared/ids.ts';
import { isRecord, parseJson } from '../../../src/shared/input.ts';
import { openDatabase, resultOf } from './database.ts';
import { note } from './ui.ts';
import { vocabulary, type Wanted } from './words.ts';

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
  readonly id: MeetingId;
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

/** A meeting without its transcript, as lists show it. */
export interface Outline extends Omit<Meeting, 'parts'> {
  readonly firstWords: string;
  /** The others who were heard, by name. */
  readonly others: readonly string[];
}

/** This page's own copies of the transcripts: the program lends no operation that reads one. */
export interface Transcripts {
  /** The latest, newest first. */
  latest(): Meeting[];
  /** All of them, newest first. */
  outlines(): Outline[];
  get(id: MeetingId): Promise<Meeting | undefined>;
  /** The ids of the meetings in which all these words were said. */
  find(wanted: Wanted): Promise<Set<string>>;
  /** A meeting without a word isn't kept. */
  save(meeting: Meeting): void;
}

/** Of years of meetings, only so many transcripts are held in memory. */
const MAX_LATEST = 30;

/** Whatever else the page does gets its turn in between. */
const READ_AT_ONCE = 20;

const MEETINGS = 'meetings';
/** The outlines of those before the latest. */
const EARLIER = 'earlier';
/** The vocabularies of all: a search that read a year of transcripts would take seconds. */
const WORDS = 'words';

/**
 * Not in the page's local storage: the browser writes that one down late, and the later the more there
 * is of it. After a crash, the last hour of a long meeting would be missing.
 */
export async function openTranscripts(userId: UserId): Promise<Transcripts> {
  const database = openDatabase(`kelvo.transcripts.${userId}`, MEETINGS, EARLIER, WORDS);
  const load = async (): Promise<{ held: Meeting[]; earlier: Outline[] }> => {
    const transaction = (await database()).transaction([MEETINGS, EARLIER]);
    const meetings = transaction.objectStore(MEETINGS);
    const outlines = transaction.objectStore(EARLIER);
    const [ids, earlierIds, earlier] = await Promise.all([
      resultOf(meetings.getAllKeys()),
      resultOf(outlines.getAllKeys()),
      resultOf(outlines.getAll()),
    ]);
    const known = new Set(earlierIds);
    const held = ids.filter((id) => !known.has(id)).map((id) => resultOf(meetings.get(id)));
    return { held: (await Promise.all(held)) as Meeting[], earlier: earlier as Outline[] };
  };
  const stored = await load().catch(() => ({ held: [], earlier: [] }));
  const held = byId(stored.held);
  const earlier = byId(stored.earlier);
  const latest = (): Meeting[] => newestFirst([...held.values()]);

  const write = async (meeting: Meeting, outlines: readonly Outline[]): Promise<void> => {
    const transaction = (await database()).transaction([MEETINGS, EARLIER, WORDS], 'readwrite');
    transaction.objectStore(MEETINGS).put(meeting, meeting.id);
    transaction.objectStore(WORDS).put(wordsOf(meeting), meeting.id);
    for (const outline of outlines) transaction.objectStore(EARLIER).put(outline, outline.id);
    // Also for a page that is closed right after it.
    transaction.commit();
  };
  for (const [key, meeting] of formerCopies(userId)) {
    // After a crash the browser may bring back what was removed.
    if (held.has(meeting.id) || earlier.has(meeting.id)) {
      localStorage.removeItem(key);
      continue;
    }
    held.set(meeting.id, meeting);
    write(meeting, [])
      .then(() => localStorage.removeItem(key))
      .catch(note);
  }

  /** Once somebody has searched. */
  let vocabularies: Promise<Map<string, string>> | undefined;
  const loadVocabularies = async (): Promise<Map<string, string>> => {
    const transaction = (await database()).transaction([MEETINGS, WORDS]);
    const stored = transaction.objectStore(WORDS);
    const [ids, knownIds, known] = await Promise.all([
      resultOf(transaction.objectStore(MEETINGS).getAllKeys()),
      resultOf(stored.getAllKeys()),
      resultOf(stored.getAll()),
    ]);
    const all = new Map((knownIds as string[]).map((id, index) => [id, known[index] as string]));
    // Earlier builds of the page have stored meetings without.
    const missing = (ids as string[]).filter((id) => !all.has(id));
    while (missing.length > 0) {
      const both = (await database()).transaction([MEETINGS, WORDS], 'readwrite');
      const some = missing
        .splice(0, READ_AT_ONCE)
        .map((id) => resultOf(both.objectStore(MEETINGS).get(id)));
      for (const meeting of (await Promise.all(some)) as Meeting[]) {
        const words = wordsOf(meeting);
        all.set(meeting.id, words);
        both.objectStore(WORDS).put(words, meeting.id);
      }
    }
    return all;
  };

  return {
    latest,
    outlines: () => newestFirst([...latest().map(outlineOf), ...earlier.values()]),
    async get(id) {
      const meeting = held.get(id);
      if (meeting || !earlier.has(id)) return meeting;
      const meetings = (await database()).transaction(MEETINGS).objectStore(MEETINGS);
      return (await resultOf(meetings.get(id))) as Meeting | undefined;
    },
    async find(wanted) {
      vocabularies ??= loadVocabularies();
      const all = await vocabularies.catch((error: unknown) => {
        vocabularies = undefined;
        throw error;
      });
      return new Set([...all].flatMap(([id, words]) => (wanted.areIn(words) ? id : [])));
    },
    save(meeting) {
      if (isWordless(meeting)) return;
      held.set(meeting.id, meeting);
      vocabularies?.then((all) => all.set(meeting.id, wordsOf(meeting))).catch(note);
      const outlines = latest().slice(MAX_LATEST).map(outlineOf);
      for (const outline of outlines) {
        held.delete(outline.id);
        earlier.set(outline.id, outline);
      }
      write(meeting, outlines).catch(note);
    },
  };
}

/** Transcripts were in the page's local storage once. Each stays there until the database has it. */
function formerCopies(userId: UserId): (readonly [key: string, Meeting])[] {
  const prefix = `kelvo.transcript.${userId}.`;
  return Object.keys(localStorage).flatMap((key) => {
    const stored = key.startsWith(prefix) && parseJson(localStorage.getItem(key) ?? '');
    return isRecord(stored) && Array.isArray(stored['parts'])
      ? [[key, stored as unknown as Meeting] as const]
      : [];
  });
}

function wordsOf({ parts }: Meeting): string {
  return vocabulary(parts.flatMap(({ lines }) => lines.map(({ text }) => text)));
}

function outlineOf({ parts, ...meeting }: Meeting): Outline {
  const lines = parts.flatMap((part) => part.lines);
  const others = lines.filter(({ mine, speaker }) => !mine && !isNobodysName(speaker));
  return {
    ...meeting,
    firstWords: lines[0]?.text ?? '',
    others: [...new Set(others.map(({ speaker }) => speaker))],
  };
}

function byId<Item extends { readonly id: string }>(items: readonly Item[]): Map<string, Item> {
  return new Map(items.map((item) => [item.id, item]));
}

function newestFirst<Item extends { readonly startedAt: number }>(items: readonly Item[]): Item[] {
  return items.toSorted((one, other) => other.startedAt - one.startedAt);
}
