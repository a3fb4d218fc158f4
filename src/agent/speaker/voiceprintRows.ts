import type { MemoryDb } from '../../data/memory/database.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import { prepared } from '../../shared/sqlite.ts';
import { dotProduct, EMBEDDING_DIM, toUnitLength } from './voiceVectors.ts';

/**
 * How the voiceprint rows are derived from each other: a meeting's row from the voices named in it, and
 * a person's row from meetings. A merged vector can't be taken apart again, so after any removal the
 * rest is derived again. Call these functions within a transaction.
 */

/** From this cosine similarity, the voices of two meetings belong to the same person. */
export const CORROBORATION_MIN_COS = 0.5;

/** Stands for what a meeting held before its named voices were stored separately. */
const LEGACY_PART = '__pre_parts__';

/** The format of all times here: ISO 8601 in UTC with milliseconds. */
export const NOW = `strftime('%Y-%m-%dT%H:%M:%fZ', 'now')`;

export const OF_PERSON = 'WHERE user_id = @userId AND name = @name';
export const OF_MEETING = `${OF_PERSON} AND meeting_id = @meetingId`;

export interface PersonKey {
  readonly userId: UserId;
  /** Compared exactly. */
  readonly name: string;
}

export interface MeetingKey extends PersonKey {
  readonly meetingId: MeetingId;
}

/** A vector of length 1, and how many seconds of speech it was made from. */
export interface Speech {
  readonly vec: Float32Array;
  readonly seconds: number;
}

type MeetingSpeech = Speech & Pick<MeetingKey, 'meetingId'>;

/**
 * A confirmed name has contributions, any other name has proposals. A meeting is never in both tables.
 */
export const MEETING_TABLES = ['voiceprint_contribution', 'voiceprint_proposal'] as const;
export type MeetingTable = (typeof MEETING_TABLES)[number];

interface SpeechRow {
  vec: Buffer;
  seconds: number;
}

function toBlob(vector: Float32Array): Buffer {
  return Buffer.from(vector.buffer, vector.byteOffset, vector.byteLength);
}

export function fromBlob(blob: Buffer): Float32Array {
  // Copies the bytes, because those of a row may not be aligned for floats.
  return new Float32Array(new Uint8Array(blob).buffer);
}

/**
 * Longer speech has more weight. The thresholds for stored voices were measured with exactly this sum.
 */
function mergeSpeech(parts: readonly Speech[]): Speech {
  const [first, ...others] = parts;
  if (first && others.length === 0) return first;
  const sum = new Float32Array(EMBEDDING_DIM);
  for (const { vec, seconds } of parts) {
    for (let at = 0; at < EMBEDDING_DIM; at += 1) {
      sum[at] = (sum[at] ?? 0) + (vec[at] ?? 0) * seconds;
    }
  }
  return {
    vec: toUnitLength(sum),
    seconds: parts.reduce((total, { seconds }) => total + seconds, 0),
  };
}

export function readPerson(
  db: MemoryDb,
  person: PersonKey,
): { centroid: Float32Array; isConfirmed: boolean } | undefined {
  const row = prepared<[PersonKey], { centroid: Buffer; confirmedAt: string | null }>(
    db,
    `SELECT centroid, confirmed_at AS confirmedAt FROM voiceprint_person ${OF_PERSON}`,
  ).get(person);
  return row && { centroid: fromBlob(row.centroid), isConfirmed: row.confirmedAt !== null };
}

/** A new person starts unconfirmed. An existing one keeps their status. */
export function savePerson(db: MemoryDb, person: PersonKey, meetings: readonly Speech[]): void {
  const { vec, seconds } = mergeSpeech(meetings);
  prepared(
    db,
    `INSERT INTO voiceprint_person
       (user_id, name, centroid, seconds, meetings, confirmed_at, updated_at)
     VALUES (@userId, @name, @centroid, @seconds, @meetings, NULL, ${NOW})
     ON CONFLICT (user_id, name) DO UPDATE
       SET centroid = excluded.centroid, seconds = excluded.seconds,
           meetings = excluded.meetings, updated_at = excluded.updated_at`,
  ).run({ ...person, centroid: toBlob(vec), seconds, meetings: meetings.length });
}

function deletePerson(db: MemoryDb, person: PersonKey): void {
  prepared(db, `DELETE FROM voiceprint_person ${OF_PERSON}`).run(person);
}

/** Deletes everything about the name, except that it was declined. */
export function deleteEverythingOf(db: MemoryDb, person: PersonKey): void {
  for (const table of ['voiceprint_part', ...MEETING_TABLES, 'voiceprint_person']) {
    prepared(db, `DELETE FROM ${table} ${OF_PERSON}`).run(person);
  }
}

export function meetingsOf(db: MemoryDb, table: MeetingTable, person: PersonKey): MeetingSpeech[] {
  return prepared<[PersonKey], SpeechRow & { meetingId: MeetingId }>(
    db,
    `SELECT meeting_id AS meetingId, vec, seconds FROM ${table} ${OF_PERSON}`,
  )
    .all(person)
    .map((row) => ({ ...row, vec: fromBlob(row.vec) }));
}

export function saveMeeting(
  db: MemoryDb,
  table: MeetingTable,
  meeting: MeetingKey,
  { vec, seconds }: Speech,
): void {
  prepared(
    db,
    `INSERT INTO ${table} (user_id, name, meeting_id, vec, seconds, created_at)
     VALUES (@userId, @name, @meetingId, @vec, @seconds, ${NOW})
     ON CONFLICT (user_id, name, meeting_id) DO UPDATE
       SET vec = excluded.vec, seconds = excluded.seconds`,
  ).run({ ...meeting, vec: toBlob(vec), seconds });
}

/**
 * Merges the voices that were given the same name in a meeting. Returns undefined if there are none.
 */
function mergedParts(db: MemoryDb, meeting: MeetingKey): Speech | undefined {
  const parts = prepared<[MeetingKey], SpeechRow>(
    db,
    `SELECT vec, seconds FROM voiceprint_part ${OF_MEETING}`,
  ).all(meeting);
  if (parts.length === 0) return undefined;
  return mergeSpeech(parts.map(({ vec, seconds }) => ({ vec: fromBlob(vec), seconds })));
}

export function deleteParts(db: MemoryDb, meeting: MeetingKey): void {
  prepared(db, `DELETE FROM voiceprint_part ${OF_MEETING}`).run(meeting);
}

/**
 * Adds a named voice to the meeting, or replaces it if it was named before, and returns what the
 * meeting then holds for the name. Without a key, the voice replaces everything. A voice has only one
 * name, so any other name it had was a mistake.
 */
export function foldPart(
  db: MemoryDb,
  meeting: MeetingKey,
  voice: Speech,
  partKey: string | undefined,
): Speech {
  if (partKey === undefined) {
    deleteParts(db, meeting);
  } else {
    forgetOtherNames(db, meeting, partKey);
    seedLegacyPart(db, meeting);
  }
  prepared(
    db,
    `INSERT INTO voiceprint_part (user_id, name, meeting_id, part_key, vec, seconds, created_at)
     VALUES (@userId, @name, @meetingId, @partKey, @vec, @seconds, ${NOW})
     ON CONFLICT (user_id, name, meeting_id, part_key) DO UPDATE
       SET vec = excluded.vec, seconds = excluded.seconds`,
  ).run({
    ...meeting,
    partKey: partKey ?? meeting.meetingId,
    vec: toBlob(voice.vec),
    seconds: voice.seconds,
  });
  return mergedParts(db, meeting) ?? voice;
}

function forgetOtherNames(db: MemoryDb, meeting: MeetingKey, partKey: string): void {
  const others = prepared<[object], { name: string }>(
    db,
    `SELECT name FROM voiceprint_part
     WHERE user_id = @userId AND meeting_id = @meetingId AND part_key = @partKey AND name <> @name`,
  ).all({ ...meeting, partKey });
  for (const { name } of others) forgetPart(db, { ...meeting, name }, partKey);
}

/** Undoes one naming. Returns false if there was none. */
export function forgetPart(db: MemoryDb, meeting: MeetingKey, partKey: string): boolean {
  const { changes } = prepared(
    db,
    `DELETE FROM voiceprint_part ${OF_MEETING} AND part_key = @partKey`,
  ).run({ ...meeting, partKey });
  if (changes === 0) return false;

  const rest = mergedParts(db, meeting);
  for (const table of MEETING_TABLES) {
    if (rest) {
      prepared(db, `UPDATE ${table} SET vec = @vec, seconds = @seconds ${OF_MEETING}`).run({
        ...meeting,
        vec: toBlob(rest.vec),
        seconds: rest.seconds,
      });
    } else {
      prepared(db, `DELETE FROM ${table} ${OF_MEETING}`).run(meeting);
    }
  }
  rederivePerson(db, meeting);
  return true;
}

/** A meeting from the time before separate voices keeps its speech next to the voice that is added. */
function seedLegacyPart(db: MemoryDb, meeting: MeetingKey): void {
  prepared(
    db,
    `INSERT INTO voiceprint_part (user_id, name, meeting_id, part_key, vec, seconds, created_at)
     SELECT @userId, @name, @meetingId, '${LEGACY_PART}', vec, seconds, ${NOW}
     FROM (SELECT vec, seconds FROM voiceprint_contribution ${OF_MEETING}
           UNION ALL SELECT vec, seconds FROM voiceprint_proposal ${OF_MEETING})
     WHERE NOT EXISTS (SELECT 1 FROM voiceprint_part ${OF_MEETING})
     LIMIT 1`,
  ).run(meeting);
}

/** Derives the person again after one of the meetings was changed or removed. */
export function rederivePerson(db: MemoryDb, person: PersonKey): void {
  if (readPerson(db, person)?.isConfirmed) rebuild(db, person);
  else recorroborate(db, person);
}

/** A confirmed person consists of the contributions, and disappears with the last of them. */
export function rebuild(db: MemoryDb, person: PersonKey): void {
  const contributions = meetingsOf(db, 'voiceprint_contribution', person);
  if (contributions.length === 0) deletePerson(db, person);
  else savePerson(db, person, contributions);
}

/** A person waiting for confirmation consists of the two meetings that agree best. */
export function recorroborate(db: MemoryDb, person: PersonKey): void {
  const proposals = meetingsOf(db, 'voiceprint_proposal', person);
  let best: { pair: Speech[]; cos: number } | undefined;
  for (const [index, one] of proposals.entries()) {
    const partner = bestPartner(one, proposals.slice(index + 1));
    if (partner && (!best || partner.cos > best.cos)) {
      best = { pair: [one, partner.speech], cos: partner.cos };
    }
  }
  if (best) savePerson(db, person, best.pair);
  else deletePerson(db, person);
}

/** Returns the most similar speech, if it is similar enough to be the same person's. */
export function bestPartner(
  one: Speech,
  others: readonly Speech[],
): { speech: Speech; cos: number } | undefined {
  let best: { speech: Speech; cos: number } | undefined;
  for (const speech of others) {
    const cos = dotProduct(one.vec, speech.vec);
    if (cos >= CORROBORATION_MIN_COS && (!best || cos > best.cos)) best = { speech, cos };
  }
  return best;
}
