import type { MemoryDb } from '../../data/memory/database.ts';
import { keepTableList } from '../../data/memory/tableList.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import { inTransaction, prepared } from '../../shared/sqlite.ts';
import type { VoiceIdentity } from '../asr/types.ts';
import {
  confirmEnrolment,
  type EnrolmentRequest,
  type EnrolmentVerdict,
  proposeEnrolment,
  rejectEnrolment,
} from './voiceprintEnrolment.ts';
import {
  deleteEverythingOf,
  forgetPart,
  fromBlob,
  MEETING_TABLES,
  type MeetingKey,
  meetingsOf,
  type MeetingTable,
  OF_MEETING,
  rederivePerson,
} from './voiceprintRows.ts';
import { CREATE_SQL } from './voiceprintSchema.ts';
import { dotProduct, toUnitLength } from './voiceVectors.ts';

/** A confirmed person. */
export interface EnrolledPerson {
  readonly name: string;
  readonly centroid: Float32Array;
  readonly seconds: number;
  readonly meetings: number;
  readonly confirmedAt: string;
}

/** A person on whom two meetings agree, but whom the engineer has yet to confirm. */
interface PendingPerson {
  readonly name: string;
  readonly seconds: number;
  readonly meetings: number;
  /** The lowest cosine similarity between the voice and a meeting in which it was given this name. */
  readonly agreement: number;
  readonly proposedAt: string;
}

/** A voice of a meeting, with the name that the engineer assigned to it. */
export interface NamedPart {
  readonly name: string;
  readonly partKey: string;
  readonly seconds: number;
}

/**
 * The voices that the engineer has named, stored permanently in the memory file of their user. It is
 * stateless, so any number of stores can share a connection. An operation that fails changes nothing.
 */
export interface VoiceprintStore {
  proposeEnrolment(request: EnrolmentRequest): EnrolmentVerdict;
  confirmEnrolment(userId: UserId, name: string): EnrolmentVerdict;
  rejectEnrolment(userId: UserId, name: string): void;
  /** Returns the most similar confirmed person, however different, or null if nobody is confirmed. */
  identify(userId: UserId, vector: Float32Array): VoiceIdentity | null;
  /** Sorted by name. */
  listPeople(userId: UserId): EnrolledPerson[];
  /** Oldest first. */
  pendingConfirmations(userId: UserId): PendingPerson[];
  /** Undoes every naming in the meeting and returns the names, sorted. */
  forgetMeeting(userId: UserId, meetingId: MeetingId): string[];
  /** Undoes one naming. Returns false if there was none. */
  forgetPart(userId: UserId, name: string, meetingId: MeetingId, partKey: string): boolean;
  forgetPerson(userId: UserId, name: string): void;
  /** Returns the voices that were named in the meeting, separately, sorted by name. */
  namedParts(userId: UserId, meetingId: MeetingId): NamedPart[];
  /** Returns the names that are waiting for another meeting or for confirmation, sorted. */
  proposedNames(userId: UserId): string[];
  /** Returns how many seconds of speech the meeting holds for the name. */
  meetingMass(userId: UserId, name: string, meetingId: MeetingId): number;
  proposalCount(userId: UserId): number;
  contributionCount(userId: UserId): number;
}

/** Creates any tables that are missing. */
export function createVoiceprintStore(db: MemoryDb): VoiceprintStore {
  db.exec(CREATE_SQL);
  keepTableList(db);
  // If the program stopped between two statements, a forgotten voice would stay in the voiceprint
  // permanently.
  const whole = <Result>(operation: () => Result): Result => inTransaction(db, operation);
  return {
    proposeEnrolment: (request) => whole(() => proposeEnrolment(db, request)),
    confirmEnrolment: (userId, name) => whole(() => confirmEnrolment(db, { userId, name })),
    rejectEnrolment: (userId, name) => whole(() => rejectEnrolment(db, { userId, name })),
    identify: (userId, vector) => identify(db, userId, vector),
    listPeople: (userId) => listPeople(db, userId),
    pendingConfirmations: (userId) => pendingConfirmations(db, userId),
    forgetMeeting: (userId, meetingId) => whole(() => forgetMeeting(db, userId, meetingId)),
    forgetPart: (userId, name, meetingId, partKey) =>
      whole(() => forgetPart(db, { userId, name, meetingId }, partKey)),
    forgetPerson: (userId, name) => whole(() => deleteEverythingOf(db, { userId, name })),
    namedParts: (userId, meetingId) =>
      prepared<[UserId, MeetingId], NamedPart>(
        db,
        `SELECT name, part_key AS partKey, seconds FROM voiceprint_part
         WHERE user_id = ? AND meeting_id = ? ORDER BY name`,
      ).all(userId, meetingId),
    proposedNames: (userId) =>
      prepared<[UserId], { name: string }>(
        db,
        'SELECT DISTINCT name FROM voiceprint_proposal WHERE user_id = ? ORDER BY name',
      )
        .all(userId)
        .map(({ name }) => name),
    meetingMass: (userId, name, meetingId) => meetingMass(db, { userId, name, meetingId }),
    proposalCount: (userId) => countRows(db, 'voiceprint_proposal', userId),
    contributionCount: (userId) => countRows(db, 'voiceprint_contribution', userId),
  };
}

function identify(db: MemoryDb, userId: UserId, vector: Float32Array): VoiceIdentity | null {
  const voice = toUnitLength(vector);
  let closest: VoiceIdentity | null = null;
  const people = prepared<[UserId], { name: string; centroid: Buffer }>(
    db,
    `SELECT name, centroid FROM voiceprint_person
     WHERE user_id = ? AND confirmed_at IS NOT NULL`,
  ).all(userId);
  for (const { name, centroid } of people) {
    const cos = dotProduct(voice, fromBlob(centroid));
    if (!closest || cos > closest.cos) closest = { name, cos };
  }
  return closest;
}

function listPeople(db: MemoryDb, userId: UserId): EnrolledPerson[] {
  return prepared<[UserId], Omit<EnrolledPerson, 'centroid'> & { centroid: Buffer }>(
    db,
    `SELECT name, centroid, seconds, meetings, confirmed_at AS confirmedAt FROM voiceprint_person
     WHERE user_id = ? AND confirmed_at IS NOT NULL ORDER BY name`,
  )
    .all(userId)
    .map((row) => ({ ...row, centroid: fromBlob(row.centroid) }));
}

function pendingConfirmations(db: MemoryDb, userId: UserId): PendingPerson[] {
  return prepared<[UserId], Omit<PendingPerson, 'agreement'> & { centroid: Buffer }>(
    db,
    `SELECT name, centroid, seconds, meetings, updated_at AS proposedAt FROM voiceprint_person
     WHERE user_id = ? AND confirmed_at IS NULL ORDER BY updated_at`,
  )
    .all(userId)
    .map(({ centroid, ...row }) => {
      const voice = fromBlob(centroid);
      const cosines = meetingsOf(db, 'voiceprint_proposal', { userId, name: row.name }).map(
        ({ vec }) => dotProduct(voice, vec),
      );
      return { ...row, agreement: cosines.length > 0 ? Math.min(...cosines) : 0 };
    });
}

function forgetMeeting(db: MemoryDb, userId: UserId, meetingId: MeetingId): string[] {
  // Checks every table, because a meeting without a matching second one has no contribution yet.
  const names = ['voiceprint_part', ...MEETING_TABLES].flatMap((table) =>
    prepared<[UserId, MeetingId], { name: string }>(
      db,
      `DELETE FROM ${table} WHERE user_id = ? AND meeting_id = ? RETURNING name`,
    )
      .all(userId, meetingId)
      .map(({ name }) => name),
  );
  const touched = [...new Set(names)].toSorted();
  for (const name of touched) rederivePerson(db, { userId, name });
  return touched;
}

function meetingMass(db: MemoryDb, meeting: MeetingKey): number {
  const held = MEETING_TABLES.map((table) => `SELECT seconds FROM ${table} ${OF_MEETING}`);
  const row = prepared<[MeetingKey], { seconds: number }>(db, held.join(' UNION ALL ')).get(
    meeting,
  );
  return row?.seconds ?? 0;
}

function countRows(db: MemoryDb, table: MeetingTable, userId: UserId): number {
  const row = prepared<[UserId], { count: number }>(
    db,
    `SELECT count(*) AS count FROM ${table} WHERE user_id = ?`,
  ).get(userId);
  return row?.count ?? 0;
}
