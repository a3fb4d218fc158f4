import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';

import { openSandbox } from '../../src/agent/codingAgent/sandbox/runSandbox.ts';
import { createChanges } from '../../src/agent/codingAgent/tools/changes.ts';
import type { Report } from '../report.ts';
import { longestBlock } from '../shared/longestBlock.ts';
import { makeBenchRepository, writeSources } from './benchRepository.ts';

const FILES = 20_000;

/**
 * How long it takes to find out what a command changed that created 20,000 files, in a repository with
 * just as many.
 */
export async function benchChanges(report: Report): Promise<void> {
  const { folder, sandboxExec, dispose } = await makeBenchRepository(FILES);
  const sandbox = await openSandbox({ worktree: folder, sandboxExec });
  try {
    const changes = await createChanges(sandbox, 40);
    // Git reads all files again that are from the same second as its index. Before the first command, a
    // model thinks for longer than that.
    await setTimeout(1_000);
    // The first look also reads git's index.
    await changes.absorb();
    const changesOf = async (files: number) => {
      await writeSources(join(folder, `new${files}`), files);
      let reported = 0;
      const startedAt = performance.now();
      const block = await longestBlock(async () => {
        const found = await changes.report();
        reported = found.files.length + found.moreFiles;
      });
      const seconds = (performance.now() - startedAt) / 1000;
      if (reported !== files)
        throw new Error(`${reported} changes were reported instead of ${files}`);
      return { seconds, block };
    };
    const one = await changesOf(1);
    const many = await changesOf(FILES);
    report('snapshot.1', one.seconds, 's');
    report(`snapshot.${FILES}`, many.seconds, 's');
    report('snapshot.block', many.block, 'ms');
  } finally {
    await sandbox.close();
    await dispose();
  }
}
