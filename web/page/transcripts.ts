import { isPlaceholderName } from '../../src/data/memory/speakerLabels.ts';
import type { MeetingId, UserId } from '../../src/shared/ids.ts';
import { isRecord, parseJson } from '../../src/shared/input.ts';
import { note } from '../../src/ui/messages.ts';
import { openDatabase, resultOf } from './database.ts';
import { vocabulary, VOCABULARY_FORMAT } from './words.ts';

export interface Line {
  /** Empty if the speaker is unknown. */
  readonly speaker: string;
  readonly text: string;
  /** Whether the engineer said it. */
  readonly mine: boolean;
  readonly atMs: number;
  /** The model's name for the speaker, if the voice contradicts it. */
  readonly withheld?: string;
}

/** What the program noticed in one part of a meeting. */
export interface Notice {
  readonly kind: 'topic' | 'question';
  readonly text: string;
  /** The words that led to it, if they differ from the text itself. */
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
  /** What the calendar knows about it. */
  event?: CalendarMeeting;
  /** In the order in which they were spoken. */
  readonly parts: Part[];
  /** Set while no summary has its latest words. Meetings from before this existed don't have it. */
  owed?: OwedSummary;
}

export interface OwedSummary {
  /** When the latest words arrived. */
  readonly since: number;
  /** When the summary was last requested. */
  readonly askedAt?: number;
}

/** An earlier run of the program may have requested the summary. */
export const OWED_UNLESS_THERE: OwedSummary = { since: 0, askedAt: 0 };

/** The calendar event of a meeting. */
export interface CalendarMeeting {
  readonly title: string;
  /** Null if it doesn't recur. */
  readonly seriesMasterId: string | null;
  /** When it was due to start, whenever its recording did, in ISO 8601. */
  readonly startedAt?: string;
}

/** Returns whether nothing was said, or nothing has been transcribed yet. */
export function isWordless({ parts }: Meeting): boolean {
  return parts.every(({ lines }) => lines.length === 0);
}

/** A meeting without its transcript, for use in lists. */
export interface Outline extends Omit<Meeting, 'parts'> {
  readonly firstWords: string;
  /** The names of the others who were heard. */
  readonly others: readonly string[];
}

/** This page's own copies of the transcripts, because the program offers no operation to read them. */
export interface Transcripts {
  /**
   * The latest ones from earlier runs of the program. If the disk is full, the browser can't read them,
   * and this waits until it can.
   */
  readonly stored: Promise<readonly Meeting[]>;
  /** Whether `stored` has resolved. */
  readonly isRead: boolean;
  /** Returns the latest ones, newest first. */
  latest(): Meeting[];
  /** Returns all of them, newest first. */
  outlines(): Outline[];
  /** Waits for the stored ones if the meeting isn't in memory. */
  get(id: MeetingId): Promise<Meeting | undefined>;
  /** Returns the `vocabulary` of each meeting, by its id: what was said, and the names of the others. */
  vocabularies(): Promise<ReadonlyMap<string, string>>;
  /** A meeting without any text isn't stored. */
  save(meeting: Meeting): void;
}

/** How many transcripts are kept in memory. */
const MAX_LATEST = 30;

/** Lets everything else on the page run in between. */
const READ_AT_ONCE = 20;

/** How long to wait before reading or storing again after a failure, such as a full disk. */
const RETRY_MS = 10_000;

const MEETINGS = 'meetings';
/** The outlines of the meetings before the latest ones. */
const EARLIER = 'earlier';
/**
 * The vocabularies of all meetings, because reading a year of transcripts for a search would take
 * seconds.
 */
const WORDS = 'words';

/** As stored. Earlier versions of the page stored only the words. */
interface StoredVocabulary {
  readonly format: number;
  readonly words: string;
}

/**
 * Doesn't use the page's local storage: the browser writes that to disk late, and later the larger it
 * is. After a crash, the last hour of a long meeting would be missing.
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
  const held = new Map<string, Meeting>();
  const earlier = new Map<string, Outline>();
  const latest = (): Meeting[] => newestFirst([...held.values()]);
  /** Earlier ones that somebody may still hold. A second copy would overwrite what is added to them. */
  const inUse = new Map<string, WeakRef<Meeting>>();

  /** Loaded by the first search. */
  let vocabularies: Promise<Map<string, string>> | undefined;
  const write = async (meeting: Meeting, outlines: readonly Outline[]): Promise<void> => {
    const stored = vocabularyOf(meeting);
    vocabularies?.then((all) => all.set(meeting.id, stored.words)).catch(note);
    const transaction = (await database()).transaction([MEETINGS, EARLIER, WORDS], 'readwrite');
    transaction.objectStore(MEETINGS).put(meeting, meeting.id);
    transaction.objectStore(WORDS).put(stored, meeting.id);
    for (const outline of outlines) transaction.objectStore(EARLIER).put(outline, outline.id);
    // Also works for a page that is closed right afterwards.
    transaction.commit();
  };
  const unstored = new Set<Meeting>();
  const store = (meeting: Meeting, outlines: readonly Outline[]): void => {
    write(meeting, outlines).then(
      () => unstored.delete(meeting),
      (error: unknown) => {
        note(error);
        if (unstored.size === 0) setTimeout(storeRest, RETRY_MS);
        unstored.add(meeting);
      },
    );
  };
  const storeRest = (): void => {
    const rest = [...unstored];
    unstored.clear();
    for (const meeting of rest) store(meeting, []);
  };
  const readEarlier = async (id: string): Promise<Meeting | undefined> => {
    const meetings = (await database()).transaction(MEETINGS).objectStore(MEETINGS);
    return (await resultOf(meetings.get(id))) as Meeting | undefined;
  };
  /** The page's requests for summaries without an answer used to be in its local storage, too. */
  const readFormerMarks = async (): Promise<void> => {
    const prefix = `kelvo.summary.${userId}.`;
    for (const mark of Object.keys(localStorage).filter((key) => key.startsWith(prefix))) {
      const id = mark.slice(prefix.length);
      const isEarlier = earlier.has(id);
      const meeting = held.get(id) ?? (isEarlier ? await readEarlier(id) : undefined);
      if (!meeting) continue;
      const askedAt = Number(localStorage.getItem(mark));
      meeting.owed ??= { since: askedAt, askedAt };
      if (isEarlier) earlier.set(id, outlineOf(meeting));
      write(meeting, isEarlier ? [outlineOf(meeting)] : [])
        .then(() => localStorage.removeItem(mark))
        .catch(note);
    }
  };
  let isRead = false;
  const read = async (): Promise<Meeting[]> => {
    const stored = await load();
    isRead = true;
    // If this had to wait, there may be new meetings.
    const found = stored.held.filter(({ id }) => !held.has(id));
    for (const outline of stored.earlier) earlier.set(outline.id, outline);
    for (const meeting of found) held.set(meeting.id, meeting);
    for (const [key, meeting] of formerCopies(userId)) {
      // After a crash, the browser may restore what was removed.
      if (held.has(meeting.id) || earlier.has(meeting.id)) {
        localStorage.removeItem(key);
        continue;
      }
      held.set(meeting.id, meeting);
      found.push(meeting);
      write(meeting, [])
        .then(() => localStorage.removeItem(key))
        .catch(note);
    }
    await readFormerMarks().catch(note);
    return found;
  };
  const readLater = async (): Promise<Meeting[]> => {
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    return await read().catch(readLater);
  };
  const firstRead = read();
  const stored = firstRead.catch(readLater);
  // The page doesn't wait any longer, because a meeting can be recorded without them.
  await firstRead.catch(note);

  const loadVocabularies = async (): Promise<Map<string, string>> => {
    const transaction = (await database()).transaction([MEETINGS, WORDS]);
    const stored = transaction.objectStore(WORDS);
    const [ids, knownIds, known] = await Promise.all([
      resultOf(transaction.objectStore(MEETINGS).getAllKeys()),
      resultOf(stored.getAllKeys()),
      resultOf(stored.getAll()),
    ]);
    const all = new Map<string, string>();
    (known as StoredVocabulary[]).forEach(({ format, words }, index) => {
      if (format === VOCABULARY_FORMAT) all.set(knownIds[index] as string, words);
    });
    // Earlier versions of the page stored meetings without these, or made them differently.
    const missing = (ids as string[]).filter((id) => !all.has(id));
    while (missing.length > 0) {
      const both = (await database()).transaction([MEETINGS, WORDS], 'readwrite');
      const some = missing
        .splice(0, READ_AT_ONCE)
        .map((id) => resultOf(both.objectStore(MEETINGS).get(id)));
      for (const meeting of (await Promise.all(some)) as Meeting[]) {
        const made = vocabularyOf(meeting);
        all.set(meeting.id, made.words);
        both.objectStore(WORDS).put(made, meeting.id);
      }
    }
    return all;
  };

  return {
    stored,
    get isRead() {
      return isRead;
    },
    latest,
    outlines: () => newestFirst([...latest().map(outlineOf), ...earlier.values()]),
    async get(id) {
      if (!held.has(id)) await stored;
      const known = (): Meeting | undefined => held.get(id) ?? inUse.get(id)?.deref();
      if (known() || !earlier.has(id)) return known();
      const read = await readEarlier(id);
      const meeting = known() ?? read;
      if (meeting) inUse.set(id, new WeakRef(meeting));
      return meeting;
    },
    vocabularies() {
      vocabularies ??= loadVocabularies().catch((error: unknown) => {
        vocabularies = undefined;
        throw error;
      });
      return vocabularies;
    },
    save(meeting) {
      if (isWordless(meeting)) return;
      held.set(meeting.id, meeting);
      const older = latest().slice(MAX_LATEST);
      for (const each of older) {
        held.delete(each.id);
        inUse.set(each.id, new WeakRef(each));
        earlier.set(each.id, outlineOf(each));
      }
      store(meeting, older.map(outlineOf));
    },
  };
}

/** Transcripts used to be in the page's local storage. Each stays there until it is in the database. */
function formerCopies(userId: UserId): (readonly [key: string, Meeting])[] {
  const prefix = `kelvo.transcript.${userId}.`;
  return Object.keys(localStorage).flatMap((key) => {
    const stored = key.startsWith(prefix) && parseJson(localStorage.getItem(key) ?? '');
    return isRecord(stored) && Array.isArray(stored['parts'])
      ? [[key, stored as unknown as Meeting] as const]
      : [];
  });
}

function vocabularyOf({ parts }: Meeting): StoredVocabulary {
  const lines = parts.flatMap((part) => part.lines);
  const words = vocabulary(lines.flatMap((line) => [nameOf(line), line.text]));
  return { format: VOCABULARY_FORMAT, words };
}

/** Returns who else said it, or nothing if that isn't known. */
export function nameOf({ mine, speaker }: Pick<Line, 'mine' | 'speaker'>): string {
  return mine || isPlaceholderName(speaker) ? '' : speaker;
}

function outlineOf({ parts, ...meeting }: Meeting): Outline {
  const lines = parts.flatMap((part) => part.lines);
  return {
    ...meeting,
    firstWords: lines[0]?.text ?? '',
    others: [...new Set(lines.map(nameOf))].filter((name) => name !== ''),
  };
}

function newestFirst<Item extends { readonly startedAt: number }>(items: readonly Item[]): Item[] {
  return items.toSorted((one, other) => other.startedAt - one.startedAt);
}
