import { execFile, fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';

import {
  anthropicAnswer,
  anthropicStream,
  readAnthropic,
} from '../../standins/models/anthropic.ts';
import { answerTo } from '../../standins/models/preparedAnswers.ts';
import { startScriptedServer } from '../../standins/models/scriptedServer.ts';
import type { Report } from '../report.ts';

const MODEL_MS = 1000;

/**
 * Fifteen meetings without a cached briefing, on the agent SDK: how long until the last one is ready,
 * and how much memory that takes.
 */
export async function benchDay(report: Report): Promise<void> {
  const model = await startScriptedServer({
    record: false,
    usually(request) {
      const ask = readAnthropic(request);
      if (!ask) return { status: 404, body: '' };
      return { ...anthropicStream(anthropicAnswer(answerTo(ask, []))), delayMs: MODEL_MS };
    },
  });
  const program = fork(join(import.meta.dirname, 'dayProcess.ts'), {
    env: { ...process.env, ANTHROPIC_BASE_URL: model.url },
  });
  let isOver = false;
  const done = once(program, 'message').finally(() => (isOver = true)) as Promise<[number]>;
  let peak = 0;
  while (!isOver) {
    peak = Math.max(peak, await treeBytes(program.pid ?? 0));
    await Promise.race([done, sleep(100)]);
  }
  const [seconds] = await done;
  report('day.complete', seconds, 's');
  report('day.memory', peak / 1e6, 'MB');
  await model.close();
}

/** Returns the memory of a process and all its descendants. Shared memory counts for each of them. */
async function treeBytes(root: number): Promise<number> {
  const { stdout } = await promisify(execFile)('ps', ['-A', '-o', 'pid=,ppid=,rss=']);
  const rows = stdout
    .trim()
    .split('\n')
    .map((line) => line.trim().split(/\s+/).map(Number));
  const bytesOf = (pid: number): number =>
    rows.reduce((sum, [each, parent, kilobytes = 0]) => {
      if (each === pid) return sum + kilobytes * 1024;
      return parent === pid ? sum + bytesOf(each ?? 0) : sum;
    }, 0);
  return bytesOf(root);
}
