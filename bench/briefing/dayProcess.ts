/**
 * Prepares a day of meetings without cached briefings, in a separate process, so that the measured
 * memory is the program's alone.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { registerBriefingIpc } from '../../src/agent/briefing/channels.ts';
import { createTestRouter } from '../../src/bridge/testRouter.ts';
import { newTestContext } from '../../src/core/context/testContext.ts';
import { createSignedInAccount } from '../../src/data/account/signedInAccount.ts';
import { createMemoryManager } from '../../src/data/memory/memoryManager.ts';
import { toCalendarEvent } from '../../src/data/outlookBridge/calendarEvent.ts';
import { localMidnight } from '../../src/shared/localTime.ts';
import { TestPage } from '../../src/shell/testPage.ts';

const MEETINGS = 15;

const folder = await mkdtemp(join(tmpdir(), 'kelvo-bench-briefing-'));
const webAppUrl = 'http://127.0.0.1:1';
const manager = createMemoryManager({
  userDataDir: folder,
  webAppUrl,
  account: createSignedInAccount({ webAppUrl }),
});
const { context } = newTestContext(folder, 'anthropic', { claude: 'key-of-the-bench' });
const page = new TestPage();
const router = createTestRouter(page.shellPage);
const calendar = {
  ...context.calendar,
  // Each call returns the same 15 ids, whatever range is asked for; only the day moves with
  // `startDays`.
  listRange: async (startDays: number) =>
    Array.from({ length: MEETINGS }, (_, n) => {
      const start = localMidnight(new Date(), startDays);
      // None of them is over yet.
      const end = localMidnight(new Date(), startDays + 1);
      const content = { id: `${n}`, title: `Meeting ${n}`, body: 'The release.' };
      return toCalendarEvent({ ...content, start, end, isAllDay: false, seriesMasterId: null });
    }),
};
// `calendar` has to come after the spread, or the context's own calendar would replace the
// fictional one.
registerBriefingIpc(router, { ...context, calendar }, manager);
/**
 * The clock starts after the set-up, so starting the process and loading its modules don't count.
 */
const startedAt = performance.now();
await router.request('briefing:run', { userId: 'mira', requestId: 'r' });
const seconds = (performance.now() - startedAt) / 1000;
/**
 * Counts the briefings among everything pushed to the page: a text that contains the key 15 times
 * splits into 16 parts, and 16 - 1 is 15.
 */
const made = JSON.stringify(page.pushed).split('"bullets":[').length - 1;
// The manager keeps its data in the folder, so it is stopped before the folder is deleted.
manager.stopAll();
await rm(folder, { recursive: true, force: true });
// Only a complete day yields a time. With 14 briefings, for example, the measured seconds are
// withheld, because a partial day would look faster than it is.
process.send?.(made === MEETINGS ? seconds : Number.NaN);
process.disconnect();
