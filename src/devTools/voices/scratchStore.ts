import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';

import Database from 'better-sqlite3';

import {
  createVoiceprintStore,
  type VoiceprintStore,
} from '../../agent/speaker/voiceprintStore.ts';
import { asMeetingId, type MeetingId } from '../../shared/ids.ts';

/** The only user of a scratch store. */
export const REPLAY_USER = 'replay-user';

const STORE_FILE = 'kelvo-new.db';

export function storeFileIn(folder: string): string {
  return join(folder, STORE_FILE);
}

export interface ScratchStore extends VoiceprintStore {
  close(): void;
}

/**
 * Opens a store that an earlier run has taught. It is only read, so it may be in a folder without write
 * access.
 */
export function openTaughtStore(path: string): ScratchStore {
  const db = new Database(path, { readonly: true, fileMustExist: true });
  try {
    return { ...createVoiceprintStore(db), close: () => db.close() };
  } catch (error) {
    db.close();
    throw new Error(`${path} has no voiceprints`, { cause: error });
  }
}

/**
 * Teaches a new store, which only replaces the folder's old one at the end. Otherwise another tool
 * might read a store that is half taught.
 */
export async function teachStore<Result>(
  folder: string,
  teach: (store: VoiceprintStore) => Promise<Result>,
): Promise<Result> {
  const path = storeFileIn(folder);
  const unfinished = `${path}.unfinished`;
  const discard = () =>
    Promise.all(['', '-journal'].map((end) => rm(`${unfinished}${end}`, { force: true })));
  await discard();
  const db = new Database(unfinished);
  try {
    const result = await teach(createVoiceprintStore(db));
    db.close();
    await rename(unfinished, path);
    return result;
  } catch (error) {
    db.close();
    await discard();
    throw error;
  }
}

/** Lists each person, with the meetings and seconds behind the voice. */
export function describePeople(store: VoiceprintStore): string {
  return store
    .listPeople(REPLAY_USER)
    .map(({ name, meetings, seconds }) => `${name}(${meetings}m/${Math.round(seconds)}s)`)
    .join(', ');
}

/** Returns whether the store has learnt a voice from the meeting. */
export function isTaughtBy(store: VoiceprintStore, meeting: MeetingId): boolean {
  return store
    .listPeople(REPLAY_USER)
    .some(({ name }) => store.meetingMass(REPLAY_USER, name, meeting) > 0);
}

/**
 * Warns if the store has learnt from the very meeting that is measured, because the figures then look
 * too good.
 */
export function warnIfTaughtBy(store: VoiceprintStore, bundle: string): void {
  if (!isTaughtBy(store, asMeetingId(bundle))) return;
  console.warn(
    `⚠ The store has learnt from ${bundle} itself, so the figures look too good: build it with --hold-out ${bundle}.`,
  );
}
