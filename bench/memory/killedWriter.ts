import { writeSync } from 'node:fs';

import { createMemoryManager } from '../../src/data/memory/memoryManager.ts';

/** Appends numbered segments until it is killed, and records its progress after each batch. */
async function appendUntilKilled(userDataDir: string, first: number): Promise<void> {
  const manager = createMemoryManager({
    userDataDir,
    webAppUrl: 'http://127.0.0.1:1',
    account: { tokenFor: async () => undefined },
  });
  const { transcripts } = await manager.forUser('u');
  for (let number = first; ;) {
    const isFirst = number === first;
    const batch = Array.from({ length: 1 + (number % 3) }, () => ({
      text: String(number++),
      timestamp: '2026-01-01T00:00:00.000Z',
      isFinal: true,
    }));
    await transcripts.append('m', batch);
    writeSync(1, `${number}\n`);
    // Not sent earlier, because a busy machine might store nothing before the kill.
    if (isFirst) process.send?.('appending');
  }
}

const [, , userDataDir = '', first] = process.argv;
void appendUntilKilled(userDataDir, Number(first));
