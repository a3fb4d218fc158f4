/*
 * Tests the comparison of two gather models with a fake runner, so that no model is called. Most
 * tests take their answers from a table by model and case, and the fake reports costs and error
 * codes through telemetry, as the comparison expects. They check how failed and unpriced runs are
 * counted, when the comparison stops early, and how the thinking budget is set and restored. The
 * last test uses real database files to show that runs don't share an archive.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test, vi } from 'vitest';

import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import { openDatabase } from '../../data/memory/database.ts';
import { createLocalStore } from '../../data/memory/localStore.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { snapshotMemory } from '../sources/memoryCopy.ts';
import { type GatherAbDeps, runGatherAb } from './gatherAb.ts';
import { renderGatherAb } from './gatherAbText.ts';
import { assertVerdict } from './gatherCases.ts';

/**
 * Has to match the variable that withThinkingBudget sets.
 */
const THINKING = 'KELVO_GATHER_THINKING_BUDGET';
const card: SurfacingCardPayload = { type: 'context', title: 'Retries', sections: [] };
/**
 * The id is also the transcript, which is how the fake runner recognises the case.
 */
const caseOf = (id: string) => ({ id, input: { transcriptWindow: id }, detectedTopic: 'Retries' });

/** Answers according to the model and the case, with a cost or an error code. */
const answering =
  (
    answers: Record<string, Record<string, number | string | undefined>>,
  ): GatherAbDeps['runGather'] =>
  async ({ transcriptWindow }, { engine, telemetry }) => {
    // A string is an error code and a number is a cost. A missing entry is a run that succeeds
    // without a known cost.
    const answer = answers[engine.model]?.[transcriptWindow];
    const isFailure = typeof answer === 'string';
    await telemetry?.emit({
      kind: 'live_surface',
      ok: !isFailure,
      ...(isFailure ? { errorCode: answer } : { estimatedCostUsd: answer, reasoningTokens: 5 }),
    });
    return { topicDetected: !isFailure, card: isFailure ? null : card };
  };

const sides = { googleApiKey: 'key', baseline: { model: 'old' }, candidate: { model: 'new' } };

test('a failed run counts neither as a saving nor as a lost card', async () => {
  const known: number[] = [];
  const report = await runGatherAb(['fine', 'unpriced', 'failed'].map(caseOf), {
    ...sides,
    runGather: answering({
      old: { fine: 0.02, unpriced: 0.03, failed: 0.5 },
      new: { fine: 0.01, failed: 'RATE_LIMIT' },
    }),
    // The length is noted during the call, because all reports share one array that keeps growing.
    onCase: ({ cases }) => Promise.resolve(void known.push(cases.length)),
  });
  expect(known).toEqual([1, 2, 3]);
  // Only "fine" is priced, which gives 0.01 / 0.02 = 0.5. If the failed case's baseline cost of
  // 0.5 were counted too, the ratio would drop to about 0.02.
  expect(report.totals).toMatchObject({
    compared: 2,
    priced: 1,
    costRatio: 0.5,
    candidateFailed: 1,
    onlyBaseline: 0,
    candidateEmitted: 2,
  });
  const text = renderGatherAb(report, false);
  expect(text).toContain('failed: failed (candidate: RATE_LIMIT)');
  expect(text).not.toMatch(/DROPPED|IDENTICAL/);
  expect(renderGatherAb(report, true)).toContain('IDENTICAL');
});

test('a side that can’t continue ends the comparison, and a case without a topic produces no verdict', async () => {
  const cases = [{ id: 'quiet', input: { transcriptWindow: '' } }, ...['one', 'two'].map(caseOf)];
  const report = await runGatherAb(cases, {
    ...sides,
    runGather: answering({ old: { one: 0.02, two: 0.02 }, new: { one: 'MODEL', two: 'MODEL' } }),
  });
  // "quiet" finishes on both sides without a card. "one" then fails with MODEL, which ends the
  // loop, so "two" doesn't appear.
  expect(report.cases.map(({ emitAgreement }) => emitAgreement)).toEqual(['neither', 'failed']);
  // Only "quiet" was compared, so the count is 1, which isn't enough because that case has no
  // topic. With 2, at least one case with a topic must have finished.
  expect(() => assertVerdict(cases, report.totals.compared)).toThrow('no verdict');
  expect(() => assertVerdict(cases, 2)).not.toThrow();
});

test('a side’s thinking budget applies only to its own run, even if that run throws', async () => {
  process.env[THINKING] = '7';
  const seen: unknown[] = [];
  const report = await runGatherAb([caseOf('one')], {
    ...sides,
    candidate: { model: 'new', thinkingBudget: 0 },
    runGather: () => {
      seen.push(process.env[THINKING]);
      throw new Error('broken');
    },
  });
  // The baseline sets no budget and sees the 7 from outside. The candidate's 0 must count as a
  // value, not as a missing one, and the 7 has to be back after the error.
  expect([...seen, process.env[THINKING]]).toEqual(['7', '0', '7']);
  expect(report.cases[0]?.candidate).toMatchObject({ ok: false, errorCode: 'broken' });
});

test('each run sees the archive as it was, and the engineer’s memory doesn’t change', async () => {
  // The copies are deleted when the process exits, but a test's process is killed.
  vi.stubEnv('TMPDIR', newTestFolder());
  const file = join(newTestFolder(), 'store.db');
  const live = createLocalStore(openDatabase(file));
  live.append({ recordType: 'note', userId: 'mira' });
  const found: unknown[] = [];
  await runGatherAb([caseOf('one')], {
    ...sides,
    archive: await snapshotMemory({ db: file, userId: 'mira' }),
    runGather: async (_input, { sources }) => {
      const { store } = sources.meetings ?? {};
      store?.append({ recordType: 'note', userId: 'mira' });
      found.push(store?.count().total);
      return Promise.resolve({ topicDetected: false, card: null });
    },
  });
  // Each run adds a note to its own copy and counts 1 + 1 = 2. A shared copy would give 3 in the
  // second run, and a write to the original would raise the final 1.
  expect([...found, live.count().total]).toEqual([2, 2, 1]);
  live.db.close();
  await expect(snapshotMemory({ db: `${file}x`, userId: 'mira' })).rejects.toThrow('no memory');
  // An empty file is a valid SQLite database without tables, so it fails later than a missing file
  // and with a different message.
  writeFileSync(file, '');
  await expect(snapshotMemory({ db: file, userId: 'mira' })).rejects.toThrow('no such table');
});
