/*
 * Runs the memory manager on real folders and database files, so that what it leaves on disk can
 * be checked. Each test gets its own temporary user data folder and a manager that works in it. A
 * restart is simulated by stopping the manager and assigning a new one for the same folder, so
 * what survives must have come from disk. The sync tests also start a local web server and compare
 * what it received with what the partitions appended.
 */
import { chmodSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';

import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import type { Account } from '../../../standins/backEnd/accounts.ts';
import { startWebServer, type WebServer } from '../../../web/server.ts';
import { asUserId, type UserId } from '../../shared/ids.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import { createSignedInAccount, type SignedInAccount } from '../account/signedInAccount.ts';
import { createMemoryManager, type MemoryManager } from './memoryManager.ts';

let userDataDir: string;
let account: SignedInAccount;
let manager: MemoryManager;
let events: TelemetryEvent[];
/**
 * Also replaces the shared `account`, so a token set before a simulated restart is gone and has to
 * be set again. `events` isn't reset, so it covers the managers before and after the restart.
 */
const newManager = (webAppUrl = 'http://127.0.0.1:1') => {
  account = createSignedInAccount({ webAppUrl });
  return createMemoryManager({
    userDataDir,
    webAppUrl,
    account,
    telemetry: { emit: async (event) => void events.push(event) },
  });
};
beforeEach(() => {
  events = [];
  userDataDir = mkdtempSync(join(tmpdir(), 'memory-manager-'));
  manager = newManager();
});
// The regular syncs are stopped before the folder they work on is deleted.
afterEach(() => {
  manager.stopAll();
  rmSync(userDataDir, { recursive: true, force: true });
});

const folders = () => readdirSync(join(userDataDir, 'memory')).toSorted();

describe('the partition of a user', () => {
  it.each([
    ['', 'Invalid userId: must be a non-empty string (got "")'],
    [' \u00a0\ufeff\n', 'Invalid userId'],
    ['<userId>', 'Placeholder userId rejected: "<userId>"'],
    [' <some template> ', 'Placeholder'],
    ['<>', 'Placeholder'],
    ['_USER_ID_', 'Placeholder'],
    ['_userId_', 'Placeholder'],
  ])('is refused immediately for %j, and nothing is created', (userId, message) => {
    // `toThrow` needs an exception from the call itself. A rejected promise wouldn't satisfy it,
    // so this also checks that the id is refused before any promise exists.
    expect(() => void manager.forUser(asUserId(userId))).toThrow(`[partitionGuard] ${message}`);
    expect(readdirSync(userDataDir)).toEqual([]);
  });

  // Each UTF-16 unit outside letters, digits, `_` and `-` becomes one underscore. The third id
  // ends in a space, a one-unit symbol and a two-unit emoji, hence four underscores. Names are cut
  // to 120 characters.
  it.each([
    ['clx2k9abc0001', 'clx2k9abc0001'],
    ['a<b>', 'a_b_'],
    ['mira@kelvo.example ✨😀', 'mira_kelvo_example____'],
    ['x'.repeat(200), 'x'.repeat(120)],
  ])('for %j is in a folder named after the id', async (id, folder) => {
    const userId = asUserId(id);
    const partition = await manager.forUser(userId);
    expect(partition.userId).toBe(userId);
    expect(folders()).toEqual([folder]);
    expect(await manager.forUser(userId)).toBe(partition);
  });

  it('is closed to other people, and leaves existing files as they are', async () => {
    const mode = (folder: string) => statSync(folder).mode & 0o777;
    // `mkdtempSync` makes a private folder, so it is opened up first. Otherwise an unwanted change
    // to 0o700 would go unnoticed.
    chmodSync(userDataDir, 0o755);
    const { dir } = await manager.forUser('u');
    expect([userDataDir, dirname(dir), dir].map(mode)).toEqual([0o755, 0o700, 0o700]);
  });

  it('is never shared with somebody whose id maps to the same name, even after a restart', async () => {
    const ids: UserId[] = ['a.b', 'a_b', 'a@b'];
    const open = () => Promise.all(ids.map((id) => manager.forUser(id)));
    // Each `forUser` call finishes opening before the next one starts, so `a.b` gets the plain
    // name and `a_b` has to add eight digits of its hash.
    const first = await open();
    first.forEach(({ store }, n) => store.append({ recordType: 'note', userId: ids[n]! }));
    expect(basename(first[0]!.dir)).toBe('a_b');
    expect(basename(first[1]!.dir)).toMatch(/^a_b-[0-9a-f]{8}$/);
    manager.stopAll();
    manager = newManager();
    // Opened in reverse, so that `a@b` comes first. It must still pass over `a_b`, because
    // `owner.json` there names somebody else.
    const second = await Promise.all(ids.toReversed().map((id) => manager.forUser(id)));
    expect(second.toReversed().map(({ dir }) => dir)).toEqual(first.map(({ dir }) => dir));
    expect(second.map(({ store }) => store.readAll().map(({ userId }) => userId))).toEqual(
      ids.toReversed().map((id) => [id]),
    );
  });

  it('is complete in its single file once the program has ended', async () => {
    const { dir, store } = await manager.forUser('u');
    store.append({ recordType: 'note', userId: 'u' });
    manager.closeAll();
    // The list is exact, so a side file left behind by SQLite would fail the test.
    expect(readdirSync(dir).toSorted()).toEqual(['owner.json', 'store.db', 'store.db.tables']);
    expect((await manager.forUser('u')).store.count().total).toBe(1);
  });

  it('reports a memory file that has disappeared, and continues with a new one', async () => {
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    const { dir } = await manager.forUser('u');
    manager.closeAll();
    expect(warn).not.toHaveBeenCalled();
    // The other files stay in the folder, which is how this differs from a partition that is new
    // and opens without a warning.
    rmSync(join(dir, 'store.db'));
    expect((await manager.forUser('u')).store.count().total).toBe(0);
    expect(warn.mock.calls).toEqual([[expect.stringContaining('was damaged')]]);
    warn.mockRestore();
  });

  it('opens once the obstacle is gone', async () => {
    const obstacle = join(userDataDir, 'memory');
    // A file where the folder should be makes creating the partition fail. The error code depends
    // on the platform.
    writeFileSync(obstacle, '');
    const error = vi.spyOn(console, 'error').mockReturnValue();
    for (let attempt = 0; attempt < 2; attempt += 1) {
      await expect(manager.forUser('u')).rejects.toThrow();
    }
    // Two failed attempts, but one logged line: the same failure isn't reported again.
    expect(error.mock.calls).toEqual([
      [expect.stringMatching(/can't be read: .*(EEXIST|ENOTDIR)/)],
    ]);
    error.mockRestore();
    rmSync(obstacle);
    expect((await manager.forUser('u')).store.count().total).toBe(0);
  });
});

describe('the sync of partitions', () => {
  let web: WebServer;
  // Runs after the outer hook and replaces its manager, which hasn't opened a partition yet.
  beforeEach(async () => {
    web = await startWebServer({ port: 0 });
    manager = newManager(web.url);
  });
  afterEach(() => web.close());

  // The payload is the user's id, so a record that reached the wrong account would show whose it
  // was.
  const note = (userId: UserId) => ({ recordType: 'note', userId, payload: userId });
  const received = (userId: UserId) =>
    web.backEnd.recordsOf(userId).map((record) => record['payload']);

  it('never sends one user’s records with the token of another', async () => {
    const [mira, tomas] = web.backEnd.accounts as [Account, Account];
    const [first, second] = await Promise.all([mira, tomas].map(({ id }) => manager.forUser(id)));
    const appendAndSync = async () => {
      first!.store.append(note(mira.id));
      second!.store.append(note(tomas.id));
      await Promise.all([first!.sync.drainAll(), second!.sync.drainAll()]);
      return [received(mira.id).length, received(tomas.id).length];
    };
    expect(await appendAndSync()).toEqual([0, 0]);
    account.setToken(mira.token);
    expect(await appendAndSync()).toEqual([2, 0]);
    account.setToken(tomas.token);
    // Three rounds have appended three records for each user. Tomas's three arrive together, while
    // Mira's third waits because the token is no longer hers. It goes out with her fourth once her
    // renewed token is set.
    expect(await appendAndSync()).toEqual([2, 3]);
    account.setToken(`${mira.token}.renewed`);
    expect(await appendAndSync()).toEqual([4, 3]);
    expect(new Set(received(mira.id))).toEqual(new Set([mira.id]));
    expect(new Set(received(tomas.id))).toEqual(new Set([tomas.id]));
  });

  it('sends after a restart what the back end missed', async () => {
    const { id, token } = web.backEnd.accounts[0]!;
    account.setToken(token);
    await account.validate();
    web.availability = 'unreachable';
    const before = await manager.forUser(id);
    // More than one batch of 50, so the later drain has to send 50 and then 20.
    for (let n = 0; n < 70; n++) before.store.append(note(id));
    expect(await before.sync.drainAll()).toEqual({ pushed: 0, failed: true });
    manager.stopAll();

    manager = newManager(web.url);
    account.setToken(token);
    web.availability = 'up';
    const after = await manager.forUser(id);
    expect(await after.sync.drainAll()).toEqual({ pushed: 70, failed: false });
    expect(received(id)).toHaveLength(70);
    // The failed drain has a single event, so it stopped after its first batch instead of trying
    // the remaining 20.
    expect(events).toEqual([
      { kind: 'memory_sync', userId: id, pushed: 0, failed: true, batchSize: 50 },
      { kind: 'memory_sync', userId: id, pushed: 50, failed: false, batchSize: 50 },
      { kind: 'memory_sync', userId: id, pushed: 20, failed: false, batchSize: 20 },
    ]);
  });
});
