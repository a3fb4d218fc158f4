/*
 * Tests repairs with a real store and log in a temporary folder, while the recovery itself is a
 * function that the test controls. First recovery fails at two starts, then it is held open to see
 * who waits for it.
 */
import { join } from 'node:path';

import { expect, test, vi } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { createRepairs } from './repairs.ts';
import { createSessionLog } from './sessionLog.ts';
import { createSessionUpdates } from './sessionUpdates.ts';
import { createCodingAgentStore, fileStorePersistence } from './store.ts';
import { codingSession } from './testSessions.ts';

test('work that stays in a copy is named once, and nobody else touches it while it comes out', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const folder = newTestFolder();
  const store = await createCodingAgentStore(fileStorePersistence(join(folder, 'store.json')));
  const log = createSessionLog(folder);
  const session = codingSession();
  const stays = () => Promise.reject(new Error('The worktree is missing.'));
  // At each start of the program.
  for (let start = 0; start < 2; start += 1) {
    // New repairs remember nothing, so recovery is tried and fails again. The log must still hold
    // one note.
    await createRepairs(createSessionUpdates(store, log), stays).repair(session);
  }
  expect(await log.read(session.ref)).toMatchObject([
    { type: 'message', text: 'The worktree is missing.' },
  ]);

  let comeOut = (_notes: string[]): void => undefined;
  let isSlow = false;
  const { repair, bringOut } = createRepairs(createSessionUpdates(store, log), () =>
    isSlow ? new Promise((resolve) => (comeOut = resolve)) : Promise.resolve([]),
  );
  await repair(session);
  isSlow = true;
  // The time runs out after 10 ms, but the recovery goes on, and the next `repair` has to wait for
  // it.
  await expect(bringOut(session, performance.now() + 10)).rejects.toThrow('Try again');
  let isRepaired = false;
  const repaired = repair(session).then(() => (isRepaired = true));
  // Lets promises that are already settled run their callbacks. Without this, the check below
  // would pass even if `repair` didn't wait.
  await new Promise((resolve) => setImmediate(resolve));
  expect(isRepaired).toBe(false);
  comeOut(['It is on another branch.']);
  await repaired;
  expect(await log.read(session.ref)).toHaveLength(2);
});
