import type { MeetingId, UserId } from '../../../src/shared/ids.ts';
import { openDatabase, resultOf } from '../database.ts';
import type { CalendarMeeting } from '../transcripts.ts';
import type { AudioWindow } from './windowCutter.ts';

/**
 * Audio that has no text yet. It is stored on disk immediately, so that neither closing the window
 * during a meeting nor a missing key loses a word.
 */
export interface UnwrittenWindows {
  /** Adds the next piece of the window that starts at its `startMs`. */
  add(meetingId: MeetingId, piece: AudioWindow): void;
  read(meetingId: MeetingId, startMs: number): Promise<AudioWindow>;
  /** Removes the window once `write` has succeeded. */
  finish<Text>(meetingId: MeetingId, startMs: number, write: () => Promise<Text>): Promise<Text>;
  /** Returns where the windows of earlier runs start, in order, by meeting. */
  list(): Promise<Map<MeetingId, number[]>>;
  remove(meetingId: MeetingId, startMs: number): Promise<void>;
  /**
   * Stores what the calendar knows about a meeting, because a meeting without any text isn't stored
   * itself.
   */
  keepEvent(meetingId: MeetingId, event: CalendarMeeting): void;
  eventOf(meetingId: MeetingId): Promise<CalendarMeeting | undefined>;
  /** Records whether a meeting is being recorded now. */
  noteRecording(isRecording: boolean): void;
  /** Returns when a recording that was never stopped was last active, or undefined if there is none. */
  interruptedAt(): Promise<number | undefined>;
}

const PIECES = 'pieces';
/** Epoch milliseconds, or missing. */
const RECORDING = 'recording';
const EVENTS = 'events';

/** Only the samples, unless they come from a room. */
type StoredPiece = Int16Array | Pick<AudioWindow, 'samples' | 'isRoom'>;

export function openUnwrittenWindows(userId: UserId): UnwrittenWindows {
  const database = openDatabase(`kelvo.unwritten.${userId}`, PIECES, RECORDING, EVENTS);
  const pieces = async (mode: IDBTransactionMode): Promise<IDBObjectStore> =>
    (await database()).transaction(PIECES, mode).objectStore(PIECES);
  const recording = async (): Promise<IDBObjectStore> =>
    (await database()).transaction(RECORDING, 'readwrite').objectStore(RECORDING);
  const events = async (mode: IDBTransactionMode): Promise<IDBObjectStore> =>
    (await database()).transaction(EVENTS, mode).objectStore(EVENTS);
  const forgetEvents = async (isNeeded: (meetingId: MeetingId) => boolean): Promise<void> => {
    const store = await events('readwrite');
    const ids = (await resultOf(store.getAllKeys())) as MeetingId[];
    for (const id of ids) if (!isNeeded(id)) store.delete(id);
  };
  const remove = async (window: IDBValidKey[]): Promise<void> => {
    await resultOf((await pieces('readwrite')).delete(allOf(window)));
  };

  let added = 0;
  /** The meetings of this run. */
  const own = new Set<MeetingId>();
  return {
    add(meetingId, { startMs, samples, isRoom }) {
      own.add(meetingId);
      const key = [meetingId, startMs, added++];
      const piece: StoredPiece = isRoom ? { samples, isRoom } : samples;
      pieces('readwrite')
        .then((store) => written(store, store.add(piece, key)))
        .catch(ignore);
    },
    async read(meetingId, startMs) {
      const stored = (await pieces('readonly')).getAll(allOf([meetingId, startMs]));
      const parts = (await resultOf(stored)) as StoredPiece[];
      return {
        startMs,
        samples: joined(parts.map((part) => ('samples' in part ? part.samples : part))),
        isRoom: parts.some((part) => 'samples' in part),
      };
    },
    async finish(meetingId, startMs, write) {
      const text = await write();
      await remove([meetingId, startMs]).catch(ignore);
      return text;
    },
    async list() {
      const keys = (await resultOf((await pieces('readonly')).getAllKeys())) as PieceKey[];
      const meetings = new Map<MeetingId, number[]>();
      for (const [meetingId, startMs] of keys) {
        if (own.has(meetingId)) continue;
        const starts = meetings.get(meetingId) ?? [];
        if (starts.at(-1) !== startMs) starts.push(startMs);
        meetings.set(meetingId, starts);
      }
      await forgetEvents((id) => meetings.has(id) || own.has(id)).catch(ignore);
      return meetings;
    },
    remove: (meetingId, startMs) => remove([meetingId, startMs]),
    keepEvent(meetingId, event) {
      own.add(meetingId);
      events('readwrite')
        .then((store) => written(store, store.put(event, meetingId)))
        .catch(ignore);
    },
    async eventOf(meetingId) {
      const stored = (await events('readonly')).get(meetingId);
      return (await resultOf(stored)) as CalendarMeeting | undefined;
    },
    noteRecording(isRecording) {
      recording()
        .then((store) => written(store, store.put(isRecording ? Date.now() : undefined, RECORDING)))
        .catch(ignore);
    },
    async interruptedAt() {
      return (await resultOf((await recording()).get(RECORDING))) as number | undefined;
    },
  };
}

/** Works even if a busy page is closed right afterwards. */
function written(store: IDBObjectStore, request: IDBRequest): Promise<unknown> {
  store.transaction.commit();
  return resultOf(request);
}

/** The meeting, the start of the window, and the order of the pieces. */
type PieceKey = [meetingId: MeetingId, startMs: number, order: number];

/** Matches every key that starts like this, because arrays sort after numbers. */
function allOf(beginning: IDBValidKey[]): IDBKeyRange {
  return IDBKeyRange.bound(beginning, [...beginning, []]);
}

function joined(parts: readonly Int16Array[]): Int16Array<ArrayBuffer> {
  const all = new Int16Array(parts.reduce((length, part) => length + part.length, 0));
  let filled = 0;
  for (const part of parts) {
    all.set(part, filled);
    filled += part.length;
  }
  return all;
}

/** If there is no disk to write to, a meeting lasts only as long as its window is open. */
function ignore(): void {}
