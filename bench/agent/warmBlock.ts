/** How long preparing the start of prompts holds up a live meeting. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { createConnectorClients } from '../../src/core/connectors/connectors.ts';
import { createDefaultRepoDigestStore } from '../../src/core/context/repoDigestStore.ts';
import { createWarmedArchitectures } from '../../src/core/context/warmedArchitecture.ts';
import { createWarmUpForUser } from '../../src/core/context/warmUpForUser.ts';
import { createRepoServices } from '../../src/core/tools/localRepoServices.ts';
import { createDefaultRepositories } from '../../src/data/localRepoServer/repositories.ts';
import { saveMeetingAnalysis } from '../../src/data/memory/analysisStore.ts';
import { saveCard, saveCardDetail } from '../../src/data/memory/cardStore.ts';
import { createMemoryManager, type UserMemory } from '../../src/data/memory/memoryManager.ts';
import { addProjectMemoryEntry } from '../../src/data/memory/projectMemory.ts';
import { percentile } from '../../src/shared/figures.ts';
import { asMeetingId } from '../../src/shared/ids.ts';
import type { Report } from '../report.ts';
import { longestBlock } from '../shared/longestBlock.ts';

/**
 * These are the sizes of the memory that is filled once, before the rounds. With 10,000 cards for
 * 1,000 meetings, each meeting gets ten.
 */
const MEETINGS = 1_000;
const CARDS = 10_000;
const NOTES = 5_000;
const ROUNDS = 11;
const USER = 'mira';
const SENTENCE =
  'The retry worker of the order service sends an order twice when the warehouse answers late. ';

/**
 * Fills a user's memory once, then warms up from the same folder in each round with a new manager
 * and new services. Reports the median of each round's longest block.
 */
export async function benchWarmBlock(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-bench-warm-'));
  // There is no token, and nothing normally listens on port 1, so the memory has to come from the
  // local folder.
  const account = { tokenFor: () => Promise.resolve(undefined) };
  const openMemory = () =>
    createMemoryManager({ userDataDir: folder, webAppUrl: 'http://127.0.0.1:1', account });
  await fill(await openMemory().forUser(USER));

  const { log } = console;
  // Silenced during the rounds, so that writing log lines doesn't count towards the blocks. The
  // original is put back after the loop.
  console.log = () => undefined;
  const blocks: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // Opened again each time, as after a launch.
    const manager = openMemory();
    // New in each round, so that the check below sees what this round has warmed and not a result
    // from an earlier one.
    const warmed = createWarmedArchitectures();
    const warm = createWarmUpForUser({
      warmed,
      repoServices: createRepoServices(createDefaultRepositories(folder)),
      digestStore: createDefaultRepoDigestStore(folder),
      getMemory: () => manager,
      providerSettings: { get: () => 'google' },
      jira: createConnectorClients().jira,
      env: {},
    });
    blocks.push(await longestBlock(() => warm(USER)));
    // A warm-up that finds nothing would be quick and pass for a good result, so it ends the
    // benchmark instead.
    if (!warmed.read(USER).identity) throw new Error('The warm-up found no tickets');
    manager.stopAll();
  }
  console.log = log;
  report('warm.block', percentile(blocks, 0.5), 'ms');
  await rm(folder, { recursive: true, force: true });
}

async function fill({ db, store }: UserMemory): Promise<void> {
  // The numbers start again after 400 texts: 5 and 405 both end in QPX-5. So many records mention
  // the same ticket.
  const text = (n: number) => `${SENTENCE.repeat(2)} QPX-${n % 400}`;
  const sections = (n: number) =>
    Array.from({ length: 3 }, () => ({ heading: 'Why', items: [text(n), text(n + 1)] }));
  // One transaction spans all the saves. Otherwise the database would commit them one by one,
  // which takes far longer.
  db.exec('BEGIN');
  for (let n = 0; n < MEETINGS; n += 1) {
    // Neighbouring meetings overlap in their tickets: for n = 398 the six texts end in 398, 399,
    // 0, 1, 2 and 3.
    const list = Array.from({ length: 6 }, (_, item) => text(n + item));
    await saveMeetingAnalysis(store, USER, asMeetingId(`meeting-${n}`), {
      summary: text(n),
      shortSummary: SENTENCE,
      decisions: list.map((decision) => ({ decision, context: SENTENCE })),
      actions: list.map((action) => ({ action, context: SENTENCE })),
      topics: list.map((summary) => ({ name: 'Retries', summary })),
      openQuestions: list.map((question) => ({ text: question })),
      nextSteps: list.map((step) => ({ text: step })),
    });
  }
  for (let n = 0; n < CARDS; n += 1) {
    const card = { id: `card-${n}`, title: text(n), sections: sections(n) };
    // The cards go round the meetings, so card-0 and card-1000 both belong to meeting-0.
    await saveCard(db, { userId: USER, meetingId: asMeetingId(`meeting-${n % MEETINGS}`), card });
    await saveCardDetail(db, USER, card.id, { sections: sections(n) });
  }
  for (let n = 0; n < NOTES; n += 1) {
    // Odd numbers become decisions and even ones active work, which gives 2,500 entries in each
    // section.
    const section = n % 2 ? 'decisions' : 'activeWork';
    await addProjectMemoryEntry(store, USER, section, { content: text(n), reason: SENTENCE });
  }
  db.exec('COMMIT');
}
