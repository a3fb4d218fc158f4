/*
 * Creates one file and then 20,000 more in a repository, and measures how long the snapshots take
 * to report them, how long they block and how many processes they start. Each round writes its
 * files first, so that only the report is timed. A wrong number of reported changes throws,
 * because its time would mean nothing.
 */
import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import { join } from 'node:path';

import { createSnapshots } from '../../src/agent/codingAgent/tools/snapshots.ts';
import type { Report } from '../report.ts';
import { longestBlock } from '../shared/longestBlock.ts';
import { makeBenchRepository, writeSources } from './benchRepository.ts';

const FILES = 20_000;

/**
 * How long it takes to find out what a command changed that created 20,000 files, in a repository with
 * just as many.
 */
export async function benchSnapshots(report: Report): Promise<void> {
  const { folder, dispose } = await makeBenchRepository(FILES);
  const snapshots = await createSnapshots({
    root: folder,
    gitCommonDir: join(folder, '.git'),
    maxLines: 40,
    signal: new AbortController().signal,
  });
  let processes = 0;
  const count = () => void (processes += 1);
  // Node publishes to this channel for every child process it creates, so processes started deep
  // inside the snapshots count too.
  subscribe('child_process', count);
  try {
    await snapshots.begin();
    const changesOf = async (files: number) => {
      await writeSources(join(folder, `new${files}`), files);
      // Drops what `begin` and earlier rounds have counted.
      processes = 0;
      let reported = 0;
      const startedAt = performance.now();
      const block = await longestBlock(() => snapshots.reportChanges(() => (reported += 1)));
      const seconds = (performance.now() - startedAt) / 1000;
      if (reported !== files)
        throw new Error(`${reported} changes were reported instead of ${files}`);
      return { seconds, processes, block };
    };
    // The second round must report exactly its own files, so the first one's may not turn up
    // again.
    const one = await changesOf(1);
    const many = await changesOf(FILES);
    report('snapshot.1', one.seconds, 's');
    report(`snapshot.${FILES}`, many.seconds, 's');
    report('snapshot.block', many.block, 'ms');
    report('snapshot.processes', many.processes);
    report('snapshot.processes.1', one.processes);
  } finally {
    unsubscribe('child_process', count);
    await snapshots.dispose();
    await dispose();
  }
}
