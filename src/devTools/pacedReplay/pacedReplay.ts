import { setTimeout as realSleep } from 'node:timers/promises';

import { newRunId } from '../../core/telemetry/runId.ts';
import type { CorpusFrame } from '../../data/recording/corpusBundle.ts';
import { asMeetingId } from '../../shared/ids.ts';
import { chunkMono, downmixToMono, type MonoChunk } from '../recordings/corpusWav.ts';
import type { LoadedCorpus } from '../recordings/loadCorpus.ts';
import { BakeoffCollector, type RunSummary } from './runCollector.ts';
import type { RunScore } from './scoreCards.ts';
import { scoreRunDir } from './scoreRun.ts';
import type { BakeoffSink } from './sink/bakeoffSink.ts';
import { createSink } from './sink/sinkRegistry.ts';

interface ReplayOptions {
  readonly approach: string;
  readonly corpus: LoadedCorpus;
  readonly googleApiKey: string;
  /** With 2, the meeting plays in half its time. */
  readonly speed?: number | undefined;
  readonly chunkMs?: number;
  readonly sleep?: (ms: number) => Promise<unknown>;
  readonly now?: () => number;
  /** Used in place of the registered one. */
  readonly sink?: BakeoffSink;
  /** Returns a frame as base64. If undefined, no frames are shown. */
  readonly loadFrame?: ((frame: CorpusFrame) => Promise<string>) | undefined;
  readonly onProgress?: (playedMs: number) => void;
}

interface ReplayResult {
  /** The summary from before the run was scored. */
  readonly summary: RunSummary;
  readonly score: RunScore;
  readonly runDir: string;
  readonly runId: string;
}

type Moment = { readonly tsMs: number } & (
  | { readonly chunk: MonoChunk }
  | { readonly frame: CorpusFrame }
);

/**
 * Plays a recorded meeting to a sink as if it were happening now, and scores what the sink surfaces.
 */
export async function runReplay(options: ReplayOptions): Promise<ReplayResult> {
  const { approach, corpus, googleApiKey, chunkMs = 100, now = Date.now } = options;
  const { meta, wav, frames, paths } = corpus;
  const runId = newRunId(now);
  const { userId } = meta;
  const meetingId = asMeetingId(meta.meetingId);
  const collector = new BakeoffCollector({
    approach,
    meetingId,
    runId,
    runsDir: paths.runsDir,
    now,
  });
  const sink = options.sink ?? createSink(approach);
  const chunks = chunkMono(downmixToMono(wav), wav.sampleRate, chunkMs);
  const timeline: Moment[] = [
    ...chunks.map((chunk) => ({ tsMs: chunk.tsMs, chunk })),
    ...frames.map((frame) => ({ tsMs: frame.tsMs, frame })),
  ].toSorted((a, b) => a.tsMs - b.tsMs);
  try {
    await sink.start({ meetingId, userId, meta, googleApiKey, emit: collector.emit });
    await play(timeline, sink, collector, options);
  } catch (error) {
    // A session that stays open keeps costing money.
    await sink.stop().catch(() => undefined);
    throw error;
  }
  await sink.stop();
  assertAlive(collector);
  const summary = await collector.finalize();
  const score = await scoreRunDir(collector.runDir, paths.oracleJson);
  return { summary, score, runDir: collector.runDir, runId };
}

async function play(
  timeline: readonly Moment[],
  sink: BakeoffSink,
  collector: BakeoffCollector,
  { speed = 1, sleep = realSleep, loadFrame, onProgress }: ReplayOptions,
): Promise<void> {
  const pace = speed > 0 ? speed : 1;
  let playedMs = 0;
  for (const moment of timeline) {
    const waitMs = (moment.tsMs - playedMs) / pace;
    if (waitMs > 0) await sleep(waitMs);
    playedMs = moment.tsMs;
    assertAlive(collector);
    if ('chunk' in moment) sink.pushAudio(moment.chunk.pcm, playedMs);
    else if (loadFrame) sink.pushFrame(await loadFrame(moment.frame), playedMs);
    onProgress?.(playedMs);
  }
}

/**
 * Throws if the sink's session has ended. Anything that it missed after that must not count as its
 * judgment.
 */
function assertAlive({ fatalError, runDir }: BakeoffCollector): void {
  if (fatalError !== undefined) throw new Error(`${fatalError} (partial results: ${runDir})`);
}
