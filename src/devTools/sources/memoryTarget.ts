import { existsSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';

import Database from 'better-sqlite3';

import { findPartition, ownerOf } from '../../data/memory/partitionFolder.ts';
import { payloadMember } from '../../data/memory/schema.ts';
import { errorText } from '../../shared/errors.ts';
import { asUserId, type MeetingId, type UserId } from '../../shared/ids.ts';
import { defaultUserDataFolder } from '../../shell/userDataFolder.ts';

export interface MemoryTarget {
  readonly db: string;
  readonly userId: UserId;
}

/** Returns all memories in one of the program's data folders. */
export function memoriesIn(userDataFolder: string): MemoryTarget[] {
  const memoryDir = join(userDataFolder, 'memory');
  if (!existsSync(memoryDir)) return [];
  return readdirSync(memoryDir)
    .toSorted()
    .map((name) => {
      const folder = join(memoryDir, name);
      return { db: join(folder, 'store.db'), userId: ownerOf(folder) ?? asUserId(name) };
    })
    .filter(({ db }) => existsSync(db));
}

/** Returns this user's memory from the folders, or the first one if no user is given. */
export function resolveStore(
  userDataFolders: readonly string[],
  userId: UserId | undefined,
): MemoryTarget | undefined {
  return userDataFolders
    .flatMap(memoriesIn)
    .find((memory) => userId === undefined || memory.userId === userId);
}

/**
 * Returns a memory that a tool may write to. Throws if it doesn't exist, since creating one for a
 * mistyped name would leave an empty memory behind.
 */
export function findMemory(db: string | undefined, userId: UserId | undefined): MemoryTarget {
  if (db) {
    if (!existsSync(db)) throw new Error(`there is no memory at ${db}`);
    const owner = ownerOf(dirname(db));
    if (owner !== undefined && userId !== undefined && owner !== userId) {
      throw new Error(`${db} doesn't belong to user "${userId}"`);
    }
    const id = userId ?? owner;
    if (!id) throw new Error(`${db} doesn’t say whose memory it is: add the user’s id`);
    return { db, userId: id };
  }
  if (!userId) throw new Error('missing --db <store.db> or --user <user id>');
  const memoryDir = join(defaultUserDataFolder(process.env), 'memory');
  const folder = findPartition(memoryDir, userId);
  const file = folder && join(folder, 'store.db');
  if (!file || !existsSync(file)) {
    throw new Error(`user "${userId}" has no memory in ${memoryDir}: specify it with --db`);
  }
  return { db: file, userId };
}

/**
 * Throws if the memory has nothing from this user. With a mistyped id nothing is found, and yet each
 * answer has to be paid for.
 */
export function assertKnownUser({ db: path, userId }: MemoryTarget): void {
  if (!isFound(path, 'SELECT 1 FROM memory_records WHERE user_id = ?', userId)) {
    throw new Error(`${path} has no data of user "${userId}"`);
  }
}

const MAX_CLOCK_DIFFERENCE_MS = 3_600_000;

/**
 * Throws if the recording is from another time. It then belongs to another meeting, whose words would
 * replace this one's.
 */
export function assertSameTime(
  { db: path }: MemoryTarget,
  meetingId: MeetingId,
  windowStarts: readonly number[],
): void {
  const db = new Database(path, { readonly: true });
  try {
    const stored = db
      .prepare<[string], { first: string | null; last: string | null }>(
        'SELECT min(timestamp) AS first, max(timestamp) AS last FROM transcript_segments WHERE meeting_id = ?',
      )
      .get(meetingId);
    if (!stored?.first || !stored.last) return;
    const from = Math.min(...windowStarts);
    const until = Math.max(...windowStarts);
    const isSameTime =
      until > Date.parse(stored.first) - MAX_CLOCK_DIFFERENCE_MS &&
      from < Date.parse(stored.last) + MAX_CLOCK_DIFFERENCE_MS;
    if (isSameTime) return;
    throw new Error(
      `the recording is from ${new Date(from).toISOString()}, but meeting "${meetingId}" is from ${stored.first}: if they are the same meeting, add --force`,
    );
  } finally {
    db.close();
  }
}

/**
 * Throws if the memory doesn't know the meeting. It would otherwise be created, and later sent to the
 * back end.
 */
export function assertKnownMeeting({ db }: MemoryTarget, meetingId: MeetingId): void {
  const isKnown =
    isFound(db, 'SELECT 1 FROM transcript_segments WHERE meeting_id = ?', meetingId) ||
    isFound(db, `SELECT 1 FROM memory_records WHERE ${payloadMember('meetingId')} = ?`, meetingId);
  if (!isKnown) throw new Error(`the memory has no meeting "${meetingId}"`);
}

function isFound(path: string, select: string, id: string): boolean {
  let db: Database.Database | undefined;
  try {
    db = new Database(path, { readonly: true });
    return db.prepare(`${select} LIMIT 1`).get(id) !== undefined;
  } catch (error) {
    throw new Error(`${path} can't be read as a memory: ${errorText(error)}`, { cause: error });
  } finally {
    db?.close();
  }
}
