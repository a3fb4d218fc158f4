/*
 * Has a model research and write a card for each window, with the topic taken from the recording
 * instead of being detected again. That way every engine starts from the same topic, and
 * differences come from the gathering alone. Windows run strictly one after another; each outcome
 * is flattened into a row, and the leg's totals are recomputed from all rows so far.
 */
import type { RepoServices } from '../../core/tools/localRepoServices.ts';
import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import { runForcedGather } from '../gather/gatherRun.ts';
import { type BenchEngine, costOf, type LegProgress, type OnWindow } from './benchEngine.ts';
import type { BenchWindow } from './benchWindows.ts';

export interface GatherWindowResult {
  readonly windowStartMs: number;
  readonly refTopic?: string | undefined;
  /**
   * Kept apart from `ok`, since a run can succeed without producing a card.
   */
  readonly cardEmitted: boolean;
  readonly card: SurfacingCardPayload | null;
  readonly inputTokens?: number | undefined;
  readonly outputTokens?: number | undefined;
  readonly numTurns?: number | undefined;
  readonly toolCalls: number;
  readonly costUsd?: number | undefined;
  readonly ok: boolean;
  readonly errorCode?: string | undefined;
}

export interface GatherLegResult extends Omit<BenchEngine, 'apiKey'>, LegProgress {
  readonly rows: readonly GatherWindowResult[];
  readonly emitted: number;
  readonly totalCostUsd?: number | undefined;
  readonly avgCostPerGatherUsd?: number | undefined;
}

/** Makes cards for the windows in which the live model found a topic, one after another. */
export async function runGatherLeg(
  windows: readonly BenchWindow[],
  engine: BenchEngine,
  more: {
    readonly repoServices?: RepoServices | undefined;
    readonly maxTurns?: number | undefined;
  },
  onWindow?: OnWindow<GatherLegResult>,
): Promise<GatherLegResult> {
  const rows: GatherWindowResult[] = [];
  for (const window of windows) {
    rows.push(await gatherOne(window, engine, more));
    // Awaited, so no new row is added while the caller is saving the ones so far.
    await onWindow?.(() => legOf(windows, engine, rows));
  }
  return legOf(windows, engine, rows);
}

function legOf(
  windows: readonly BenchWindow[],
  { apiKey: _, ...engine }: BenchEngine,
  rows: readonly GatherWindowResult[],
): GatherLegResult {
  // Only successful runs count towards the cards and the costs. With 5 rows of which 1 failed, the
  // mean cost is the total of the other 4 divided by 4.
  const finished = rows.filter(({ ok }) => ok);
  const asked = windows.filter(({ refTopic }) => refTopic).length;
  const progress = { asked, errored: rows.length - finished.length };
  const { total, each } = costOf(finished, progress);
  return {
    ...engine,
    rows,
    ...progress,
    emitted: finished.filter(({ cardEmitted }) => cardEmitted).length,
    totalCostUsd: total,
    avgCostPerGatherUsd: each,
  };
}

async function gatherOne(
  { windowStartMs, transcript, alreadySurfacedTitles, refTopic, read }: BenchWindow,
  engine: BenchEngine,
  { repoServices, maxTurns }: Parameters<typeof runGatherLeg>[2],
): Promise<GatherWindowResult> {
  // The screenshot is read from the recording only when its window's turn comes, because a row
  // also holds megabytes of audio.
  const outcome = await runForcedGather(
    {
      input: { transcriptWindow: transcript, alreadySurfacedTitles },
      detectedTopic: refTopic,
      frameJpegBase64: read().frameJpegBase64,
    },
    { engine, sources: { repoServices }, maxTurns },
  );
  // `toolCalls` below is the length of the list of names, so a tool that is listed twice counts
  // twice.
  const { card, inputTokens, outputTokens, numTurns, ok, errorCode } = outcome;
  return {
    windowStartMs,
    refTopic,
    cardEmitted: card !== null,
    card,
    inputTokens,
    outputTokens,
    numTurns,
    toolCalls: outcome.toolNames.length,
    costUsd: outcome.estimatedCostUsd,
    ok,
    errorCode,
  };
}
