/*
 * Appends one large record 20 times to a dump in a temporary folder and reports the median of the
 * longest blocks. The record is built beforehand, so only the append is measured.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { buildInteractionRecord } from '../../src/core/run/interactionRecord.ts';
import { createInteractionsDump } from '../../src/core/run/interactionsDump.ts';
import { percentile } from '../../src/shared/figures.ts';
import type { Report } from '../report.ts';
import { longestBlock } from '../shared/longestBlock.ts';

const MB = 1_000_000;

/**
 * How long a record of 5 MB blocks the event loop. It contains files that were read, and a rendered
 * frame.
 */
export async function benchDumpBlock(report: Report): Promise<void> {
  const dir = await mkdtemp(join(tmpdir(), 'kelvo-bench-dump-'));
  const dump = createInteractionsDump({ KELVO_INTERACTIONS_DIR: dir });
  const code = '  if (attempt > 1) {\n    return `“${order.id}”`;\n  }\n';
  // `repeat` drops the fraction: 1,000,000 / 53 is 18,867.9, so there are 18,867 copies with
  // 999,951 characters. In UTF-8 it is a little more, since each curly quote takes three bytes.
  const read = { content: [{ type: 'text', text: code.repeat(MB / code.length) }] } as const;
  const drawn = {
    content: [{ type: 'image', data: 'A'.repeat(MB), mimeType: 'image/png' }],
  } as const;
  // The trace refers to `read` four times and to `drawn` once, so its five large results share two
  // strings in memory.
  const record = buildInteractionRecord({
    surface: 'card_thread',
    runId: 'run_1',
    questionText: 'Where are retries counted?',
    answerText: 'In the worker.',
    groundingStatus: 'grounded',
    latencyMs: 9000,
    ok: true,
    systemPrompt: code.repeat(100),
    userPrompt: code.repeat(1000),
    toolTrace: [read, drawn, read, read, read].map((result) => ({
      tool: 'mcp__kelvo__read_file',
      args: { path: 'src/retry.ts' },
      result,
      ok: true,
      durationMs: 40,
      errorCode: undefined,
    })),
  });
  const blocks: number[] = [];
  for (let n = 0; n < 20; n += 1) blocks.push(await longestBlock(() => dump.append(record)));
  report('dump.block', percentile(blocks, 0.5), 'ms');
  await rm(dir, { recursive: true, force: true });
}
