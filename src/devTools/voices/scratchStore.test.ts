/*
 * These tests run teachStore on a real folder and check that a finished database replaces the old
 * one only when the teaching callback succeeds. Each run is followed by a look at the folder,
 * either directly or by reopening the file with openTaughtStore, so the steps build on each other
 * and their order matters.
 */
import { existsSync, readdirSync } from 'node:fs';

import Database from 'better-sqlite3';
import { expect, test } from 'vitest';

import type { MeetingId } from '../../shared/ids.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { teachName } from './enrolMeeting.ts';
import {
  isTaughtBy,
  openTaughtStore,
  REPLAY_USER,
  storeFileIn,
  teachStore,
} from './scratchStore.ts';

const voice = { vec: Float32Array.of(1, 0, 0), seconds: 30 };

test('a new store replaces the old one only once it has been taught', async () => {
  const folder = newTestFolder();
  const teach = (name: string, ...meetings: MeetingId[]) =>
    teachStore(folder, async (store) => {
      for (const meetingId of meetings) teachName(store, { ...voice, name, meetingId });
      // The error comes after the names are stored, so teachStore has to throw away a partly
      // filled database.
      if (meetings.length < 2) throw new Error('it broke off');
    });
  const known = () => {
    const store = openTaughtStore(storeFileIn(folder));
    const people = store.listPeople(REPLAY_USER).map(({ name }) => name);
    const taught = (['a', 'b', 'c'] as const).filter((meeting) => isTaughtBy(store, meeting));
    store.close();
    return [people, taught];
  };
  await expect(teach('Dora', 'a')).rejects.toThrow('it broke off');
  expect(existsSync(storeFileIn(folder))).toBe(false);
  await teach('Dora', 'a', 'b');
  expect(known()).toEqual([['Dora'], ['a', 'b']]);
  await expect(teach('Mika', 'a')).rejects.toThrow('it broke off');
  expect(known()).toEqual([['Dora'], ['a', 'b']]);
  await teach('Mika', 'b', 'c');
  // Meeting a is gone, which shows that each run starts from an empty store and doesn't add to the
  // old one.
  expect(known()).toEqual([['Mika'], ['b', 'c']]);
  // Neither an unfinished database nor its journal is left beside the store.
  expect(readdirSync(folder)).toHaveLength(1);
});

test('a database without voices is refused as such', () => {
  const path = storeFileIn(newTestFolder());
  new Database(path).exec('CREATE TABLE other (id)').close();
  expect(() => openTaughtStore(path)).toThrow(`${path} has no voiceprints`);
});
