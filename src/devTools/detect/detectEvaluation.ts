/*
 * Runs the detector over the fixtures, scores its yes or no against the expected one and prints
 * the result. A failed call becomes a result like any other, so one error doesn't end the run.
 */
import { detectSurfacingTopic } from '../../agent/surfacing/detectTopic.ts';
import type { LlmComplete } from '../../core/providers/contracts.ts';
import { errorText } from '../../shared/errors.ts';
import { DETECT_FIXTURES } from './detectFixtures.ts';

/** What a model said about one window. */
export interface DetectEvalResult {
  readonly id: string;
  readonly expected: boolean;
  /**
   * Also false when the call failed, so it has to be read together with `errorMsg`.
   */
  readonly got: boolean;
  /** False for every failed call, whatever was expected. */
  readonly correct: boolean;
  readonly topic?: string;
  /**
   * Present only after a failed call; the report tells errors from wrong answers by it.
   */
  readonly errorMsg?: string;
}

/**
 * Makes one call after another. Once `signal` aborts, the remaining fixtures are neither run nor paid
 * for.
 */
export async function runEvalFixtures(
  complete: LlmComplete,
  signal?: AbortSignal,
): Promise<DetectEvalResult[]> {
  const results: DetectEvalResult[] = [];
  for (const { id, transcriptWindow, expectedDetected: expected } of DETECT_FIXTURES) {
    // Looked at between calls, so a call that is under way still finishes and its result is kept.
    if (signal?.aborted) break;
    try {
      const { detected: got, topic } = await detectSurfacingTopic(
        { transcriptWindow },
        { complete },
      );
      results.push({ id, expected, got, correct: got === expected, ...(topic ? { topic } : {}) });
    } catch (error) {
      // Counted as wrong even where false was expected. Otherwise a provider that is down would
      // score 8 of 15 on the fixtures that expect no card.
      results.push({ id, expected, got: false, correct: false, errorMsg: errorText(error) });
    }
  }
  return results;
}

/**
 * Divides by the results there are, not by the number of fixtures, so an aborted run is rated on
 * its finished part. An empty list gives NaN.
 */
export function hitRate(results: readonly DetectEvalResult[]): number {
  return results.filter(({ correct }) => correct).length / results.length;
}

export function printReport(label: string, results: readonly DetectEvalResult[]): void {
  const correct = results.filter((result) => result.correct).length;
  console.log(`\n── ${label} ──`);
  console.log(`Hit rate: ${hitRate(results).toFixed(2)} (${correct}/${results.length})`);
  for (const { id, expected, got, topic, errorMsg, correct: isHit } of results) {
    const outcome =
      errorMsg === undefined
        ? `expected=${expected} got=${got}${topic ? ` topic="${topic}"` : ''}`
        : `ERROR: ${errorMsg}`;
    console.log(`  [${isHit ? 'PASS' : 'FAIL'}] ${id}: ${outcome}`);
  }
}
