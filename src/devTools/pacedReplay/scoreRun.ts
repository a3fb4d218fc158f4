/*
 * Scores a run from its files alone, so it can be repeated later with other options, but
 * cards.json has to be written first.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';

import { isRecord, recordsOf } from '../../shared/input.ts';
import { readJsonFile, writeJsonFile } from '../../shared/jsonFile.ts';
import type { OracleAnnotation } from '../recordings/oracleAnnotation.ts';
import { type RunCard, type RunScore, score, type ScoreOptions } from './scoreCards.ts';

/** Scores a finished run and adds the result to its folder. */
export async function scoreRunDir(
  runDir: string,
  oraclePath: string,
  options?: ScoreOptions,
): Promise<RunScore> {
  const summaryFile = join(runDir, 'summary.json');
  // A missing summary is tolerated, while the cards and the oracle's moments are required.
  const [cards, oracle, summary] = await Promise.all([
    readJsonFile(join(runDir, 'cards.json')),
    readJsonFile(oraclePath),
    existsSync(summaryFile) ? readJsonFile(summaryFile) : undefined,
  ]);
  const { moments } = oracle as OracleAnnotation;
  const result = score(recordsOf(cards) as unknown as RunCard[], moments, options);
  await writeJsonFile(join(runDir, 'score.json'), result);
  if (isRecord(summary)) {
    // Keeps the other fields and replaces the results of any earlier scoring.
    await writeJsonFile(summaryFile, { ...summary, latencies: result.latencies, score: result });
  }
  return result;
}
