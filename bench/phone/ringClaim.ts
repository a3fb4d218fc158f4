import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { createRtdbDoorbell } from '../../src/agent/mobile/doorbell/doorbell.ts';
import { createFirebaseRtdbConnector } from '../../src/agent/mobile/doorbell/firebaseConnector.ts';
import { createQuestionConsumer } from '../../src/agent/mobile/questions/questionConsumer.ts';
import { createRelayClient } from '../../src/agent/mobile/relay/relayClient.ts';
import { createSignedInAccount } from '../../src/data/account/signedInAccount.ts';
import { createMemoryManager } from '../../src/data/memory/memoryManager.ts';
import { percentile } from '../../src/shared/figures.ts';
import { SAMPLE_ACCOUNTS } from '../../standins/backEnd/accounts.ts';
import { SAMPLE_TOKENS, SERVICES_VARIABLE } from '../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../standins/services/serviceStandins.ts';
import { startWebServer } from '../../web/server.ts';
import type { Report } from '../report.ts';

const RINGS = 50;

/** From a phone's question to the moment when its answer starts, with the real database's client. */
export async function benchRingClaim(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-bench-ring-'));
  const [web, services] = await Promise.all([startWebServer({ port: 0 }), startServiceStandins()]);
  process.env[SERVICES_VARIABLE] = services.url;
  // Imported here because static imports run before this function does, when the address in the
  // environment doesn't exist yet.
  await import('../../standins/services/redirectSampleRequests.ts');
  const [mira] = SAMPLE_ACCOUNTS;
  const account = createSignedInAccount({ webAppUrl: web.url, initialToken: mira?.token });
  await account.validate();
  const manager = createMemoryManager({ userDataDir: folder, webAppUrl: web.url, account });
  const relay = createRelayClient({ relayUrl: web.url, account });
  let onClaimed = (): void => undefined;
  const consumer = createQuestionConsumer({
    account,
    relay,
    manager,
    // Answers at once with empty texts, so no model's time enters the figure. The call to
    // `onClaimed` ends the measured stretch.
    async runAnswer() {
      onClaimed();
      const answer = { spokenAnswer: '', answerMarkdown: '', freshnessNote: '', answeredAt: '' };
      return { ok: true, answer, trace: [] };
    },
  });
  // Holds the latest drain for the loop to wait on. It starts out resolved, so awaiting it before
  // the first doorbell returns at once.
  let drained: Promise<unknown> = Promise.resolve();
  const doorbell = createRtdbDoorbell({
    account,
    relay,
    apiKey: SAMPLE_TOKENS.database,
    connector: createFirebaseRtdbConnector(),
    onDoorbell: () => void (drained = consumer.drainOnce('doorbell')),
  });
  try {
    const outcome = await doorbell.connectNow();
    if (!outcome.ok || !mira) throw new Error(`no doorbell: ${JSON.stringify(outcome)}`);
    await drained;
    const samples: number[] = [];
    for (let ring = 0; ring < RINGS; ring += 1) {
      // The promise's executor runs immediately, so `onClaimed` belongs to this ring before its
      // question is in the mailbox.
      const claimed = new Promise<void>((resolve) => (onClaimed = resolve));
      const start = performance.now();
      const question = { id: `q${ring}`, question: 'And now?', briefDate: '2027-01-12' };
      web.backEnd.phone.mailbox.put(mira.id, 'question', question);
      await claimed;
      samples.push(performance.now() - start);
      // The claim comes in the middle of a drain. The rest runs outside the sample, but before the
      // next ring, so that rings don't overlap.
      await drained;
    }
    report('ring.claim', percentile(samples, 0.95), 'ms');
  } finally {
    // The clients stop before the servers they talk to are closed.
    doorbell.stop();
    manager.stopAll();
    await Promise.all([web.close(), services.close()]);
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
