/** What the program adds to the model's calls when it writes up a three-hour meeting. */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { createEnrichMeeting } from '../src/agent/enrichment/enrichMeeting.ts';
import { createSignedInAccount } from '../src/data/account/signedInAccount.ts';
import { createMemoryManager } from '../src/data/memory/memoryManager.ts';
import { percentile } from '../src/shared/figures.ts';
import { SCRIPT } from '../standins/sampleMeeting/script.ts';
import type { Report } from './report.ts';
import { longestBlock } from './shared/longestBlock.ts';

/** One every four seconds, each with a placeholder or a name. */
const UTTERANCES = (3 * 3600) / 4;
const USER = 'mira';

export default async (report: Report): Promise<void> => {
  const servers = fork(join(import.meta.dirname, 'enrichment/serversProcess.ts'));
  // The first message holds the addresses. The listener below is attached only afterwards, because
  // a message without `repliedAt` would overwrite the time with undefined.
  const [{ model, backEnd }] = (await once(servers, 'message')) as [
    { model: string; backEnd: string },
  ];
  let repliedAt = 0;
  // Wall-clock time, because `performance.now()` has a different origin in each process.
  servers.on('message', (message: { repliedAt: number }) => void ({ repliedAt } = message));
  process.env['GOOGLE_GEMINI_BASE_URL'] = model;
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-bench-'));
  const telemetry = { emit: async () => undefined };
  const account = createSignedInAccount({ webAppUrl: backEnd, initialToken: 'token' });
  const manager = createMemoryManager({ userDataDir: folder, webAppUrl: backEnd, account });
  try {
    const { transcripts } = await manager.forUser(USER);
    // 2,700 segments, four seconds apart: the last starts at 10,796 seconds, just under three
    // hours. Every third speaker is a digit instead of a name, such as "3" for segment 3 and "2"
    // for segment 9.
    const segments = Array.from({ length: UTTERANCES }, (_, n) => {
      const { speaker, text } = SCRIPT[n % SCRIPT.length]!;
      const timestamp = new Date(n * 4000).toISOString();
      return { text, speaker: n % 3 === 0 ? `${n % 7}` : speaker, timestamp, isFinal: true };
    });
    await transcripts.append('m', segments);
    const enrichMeeting = createEnrichMeeting({
      keyStore: { get: () => 'key-of-the-bench' },
      providerSettings: { get: () => 'google' },
      manager,
      getBundle: () => undefined,
      telemetry,
      env: {},
    });
    const after: number[] = [];
    const blocks: number[] = [];
    // `after` keeps the worst of all twelve runs, `blocks` the last ten for a median.
    for (let n = 0; n < 12; n += 1) {
      const block = await longestBlock(() => enrichMeeting(USER, 'm', 'Mira Solberg', {}));
      // Counts from the model's latest reply to the end of the call. The back end doesn't answer,
      // so any wait for it within the call would show here.
      after.push(Date.now() - repliedAt);
      // The first runs load and warm up the vendor's client.
      if (n >= 2) blocks.push(block);
    }
    report('enrich.after', Math.max(...after), 'ms');
    report('enrich.block', percentile(blocks, 0.5), 'ms');
  } finally {
    manager.stopAll();
    // A running child with an open message channel would keep this process alive.
    servers.kill();
    await rm(folder, { recursive: true, force: true });
  }
};
