/*
 * Measures the longest time that one pass of the uplink blocks this process. Each round fills a
 * new folder with an event file and an interactions file, drains them once against a fetch
 * answered in memory, and removes the folder. The median of the rounds is reported, so that a
 * single slow one doesn't decide it.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { percentile } from '../../src/shared/figures.ts';
import { asRecord, parseJson, recordsOf } from '../../src/shared/input.ts';
import type { Report } from '../report.ts';
import { longestBlock } from '../shared/longestBlock.ts';
import { openUplink, userId } from './openUplink.ts';

const FILE_BYTES = 4 * 1024 * 1024;
const ROUNDS = 9;

/**
 * Events that are all sent, and records with what tools have read, as a development build stores them.
 */
export async function benchPassBlock(report: Report): Promise<void> {
  const event = (n: number) => ({
    ts: Date.now(),
    appVersion: '1.0.0',
    schemaVersion: 1,
    tosVersion: '2026-07-23',
    userRole: 'engineer',
    kind: 'card_event',
    action: 'surfaced',
    meetingId: 'a-meeting',
    cardId: `card-${n}`,
  });
  // 20 characters repeated 5,000 times make 100,000, or 115,000 once JSON escapes the quotes and
  // line breaks. Five such results make a question of about 575,000.
  const read = { content: [{ type: 'text', text: 'const delay = "30";\n'.repeat(5000) }] };
  const question = (n: number) => ({
    ts: Date.now(),
    surface: 'card_thread',
    runId: `run_${n}`,
    questionText: 'Where are retries counted?',
    latencyMs: 0,
    toolTrace: Array.from({ length: 5 }, () => ({ tool: 'read_file', result: read, ok: true })),
    ok: true,
  });
  const blocks: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const folder = await mkdtemp(join(tmpdir(), 'kelvo-bench-uplink-'));
    await mkdir(join(folder, 'telemetry'));
    await mkdir(join(folder, 'interactions'));
    await writeFile(join(folder, 'telemetry', 'events.ndjson'), linesOf(event));
    await writeFile(join(folder, 'interactions', 'm.jsonl'), linesOf(question));
    const uplink = openUplink(folder, 'http://back-end', answerAtOnce);
    blocks.push(await longestBlock(uplink.drainNow));
    uplink.stop();
    await rm(folder, { recursive: true, force: true });
  }
  report('pass.block', percentile(blocks, 0.5), 'ms');
}

/** As many as one pass reads from a file. */
function linesOf(make: (n: number) => object): string {
  const lines: string[] = [];
  // Length counts characters, which equal bytes here because the records are plain ASCII. The last
  // line made reaches the limit, so one line is dropped afterwards: of the questions, eight are
  // made and seven kept.
  for (let bytes = 0; bytes < FILE_BYTES;) {
    const line = `${JSON.stringify(make(lines.length))}\n`;
    bytes += line.length;
    lines.push(line);
  }
  return lines.slice(1).join('');
}

/** A back end that takes no time in this process, except to read its request. */
const answerAtOnce: typeof fetch = (_url, init) => {
  const body = typeof init?.body === 'string' ? parseJson(init.body) : undefined;
  const events = recordsOf(asRecord(body)['events']);
  // A request with a JSON body counts as a batch of events, and each id in it is accepted. Without
  // one, the reply names the user and allows questions.
  const reply = body
    ? { acceptedIds: events.map(({ eventId }) => eventId), rejected: 0 }
    : { user: { id: userId }, telemetryQuestionsOptIn: true };
  return Promise.resolve(Response.json(reply));
};
