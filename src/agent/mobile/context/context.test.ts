/*
 * Checks what is prepared before a question arrives: the calendar snapshot, the repository
 * manifest with its map lines, and the user's own name. The warmers and the name store get
 * hand-made dependencies, so a test can let a source fail and then see what is still returned. The
 * steps within a test build on each other, because the objects keep their last good result between
 * calls.
 */
import { join } from 'node:path';

import { expect, test, vi } from 'vitest';

import type { Account } from '../../../data/account/signedInAccount.ts';
import { toCalendarEvent } from '../../../data/outlookBridge/calendarEvent.ts';
import { createSettingsFile } from '../../../shared/settingsFile.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { createCalendarWarmer } from './calendarSnapshot.ts';
import { archHookFor } from './repoManifest.ts';
import { createRepoWarmer } from './repoWarmer.ts';
import { createSelfNames } from './selfNames.ts';

test('if the calendar fails, the last result is kept; after sleep it is read again', async () => {
  const start = new Date('2026-06-01T10:00:00Z');
  const event = toCalendarEvent({
    id: '1',
    title: 'Sync',
    start,
    end: start,
    isAllDay: false,
    seriesMasterId: null,
    body: '',
  });
  const listRange = vi.fn(async () => Array.from({ length: 80 }, () => event));
  let now = start;
  const warmer = createCalendarWarmer({ listRange }, () => now);
  expect(await warmer.read()).toBeUndefined();
  expect(await warmer.warm()).toBe(true);
  const first = await warmer.read();
  expect(first?.warmedAt).toBe(start.toISOString());
  // The calendar returns 80 events, and the snapshot is cut to 50.
  expect(JSON.parse(first?.json ?? '')).toMatchObject({ events: { length: 50 } });
  now = new Date('2026-06-01T10:10:00Z');
  listRange.mockRejectedValue(new Error('Outlook is not running'));
  expect(await warmer.warm()).toBe(false);
  // No time has passed since the failed attempt, so this read doesn't try again and returns the
  // very same object.
  expect(await warmer.read()).toBe(first);

  // The last attempt was at 10:10 the day before, far more than two intervals (20 minutes) ago, so
  // this read tries again. It fails too, and the old snapshot stays.
  now = new Date('2026-06-02T08:00:00Z');
  expect(await warmer.read()).toBe(first);
  now = new Date('2026-06-03T08:00:00Z');
  listRange.mockResolvedValue([event]);
  expect(await warmer.read()).toMatchObject({ warmedAt: now.toISOString() });
  // The age is measured from the last attempt, which was just now, so a second read leaves the
  // calendar alone.
  listRange.mockClear();
  await warmer.read();
  expect(listRange).not.toHaveBeenCalled();
});

/**
 * The blank line doesn't end the first entry, but "Shop app" does, since it isn't a bullet. The
 * bullet without a colon names no folder.
 */
const MAP = [
  'billing-service (Payments)',
  '- src/api/: the routes',
  '',
  '- src/db/: tables',
  '- no colon',
  'Shop app',
  '- src/: all of it',
  'tools (for developers)',
].join('\n');

test.each([
  ['Billing-Service', 'Payments — key dirs: src/api/, src/db/'],
  ['shop', 'src/'],
  ['tools', 'for developers'],
  ['other', ''],
])('finds the map’s line about %s: %s', (name, hook) => {
  expect(archHookFor(name, MAP)).toBe(hook);
});

test('repositories are listed with their ids and the age of their copies', async () => {
  const repo = (id: string) => ({ id, name: id, path: '/', addedAt: '', currentBranch: 'main' });
  const listRepos = vi.fn(async () => [repo('billing-service'), repo('empty')]);
  // A repository whose commits can't be read is still listed, only without a date.
  const getCommits = vi.fn(async (id: string) => {
    if (id === 'empty') throw new Error('Not a git repository');
    // The day is cut from the text as written. Converted to a time zone behind UTC, it would be
    // 2026-05-03.
    return { commits: [{ date: '2026-05-04T10:00:00+10:00' } as never], total: 1 };
  });
  const digest = { archDigest: '', repoMap: MAP, builtAt: 0, fingerprint: '' };
  const load = vi.fn(async (): Promise<typeof digest | undefined> => digest);
  const warmer = createRepoWarmer({ listRepos, getCommits }, { load });
  expect(await warmer.warm()).toBe(true);
  const { manifest } = warmer.read();
  expect(manifest.split('\n').filter((line) => /^ *- /.test(line))).toEqual([
    '- **billing-service** — repoId `billing-service` · branch `main` · your local copy is from 2026-05-04',
    '  - Payments — key dirs: src/api/, src/db/',
    '- **empty** — repoId `empty` · branch `main`',
  ]);
  expect(manifest).toMatch(/"in your local copy from 2026-05-04"\.$/);

  // The manifest becomes empty when the repositories can't be listed, while the map from the
  // earlier digest is kept.
  listRepos.mockRejectedValue(new Error('damaged'));
  load.mockResolvedValue(undefined);
  expect(await warmer.warm()).toBe(false);
  expect(warmer.read()).toEqual({ manifest: '', compactRepoMap: MAP });
});

test('a name survives a restart, and is never used for somebody else', async () => {
  const file = join(newTestFolder(), 'self-name.json');
  let notify = (_account: Account): void => undefined;
  const start = (current?: Account) =>
    createSelfNames(
      { current: () => current, onCurrent: (listener) => void (notify = listener) },
      createSettingsFile(file),
    );
  const mira: Account = { token: 't', userId: 'mira', name: 'Mira Solberg' };
  const names = start(mira);
  // The name is usable at once, without waiting for the file. Asking for undefined means the
  // current account.
  notify(mira);
  expect([names.of(undefined), names.of('mira'), names.of('tomas')]).toEqual([
    'Mira Solberg',
    'Mira Solberg',
    undefined,
  ]);
  await vi.waitFor(async () => {
    expect(await createSettingsFile(file).load()).toMatchObject({ userId: 'mira' });
  });
  // Nobody is signed in now, so the name can come only from the file, and only for the id it was
  // saved with.
  const restarted = start();
  await vi.waitFor(() => expect(restarted.of('mira')).toBe('Mira Solberg'));
  expect([restarted.of(undefined), restarted.of('tomas')]).toEqual([undefined, undefined]);
});
