/*
 * Condenses a replay into figures and text. The records of the single windows become one report
 * with rates, token sums, latencies and the list of cards, and that report can then be printed as
 * a summary. The transcript is prepared separately, in order of time, and a two-stage detector's
 * report is reduced to the few fields needed for comparison. The functions share no state and
 * leave reading and writing files to their callers.
 */
import type { AsrUtterance, DroppedWindow, FusedDetect } from '../../agent/asr/types.ts';
import { percentile, roundTo } from '../../shared/figures.ts';
import { isRecord, recordsOf, textField } from '../../shared/input.ts';
import type { BaselineSummary, FusedReplayReport, FusedReplayTranscript } from './fusedRuns.ts';

/** What is kept about each window until the report is made. */
export interface FusedWindowRecord {
  readonly startMs: number;
  readonly latencyMs: number;
  readonly detect: FusedDetect;
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly reasoningTokens: number;
  readonly costUsd: number;
  /**
   * Its presence is what counts a window as dropped, whatever the window's own `detect` says.
   */
  readonly dropped?: DroppedWindow | undefined;
}

export function buildFusedReport(
  corpus: string,
  model: string,
  records: readonly FusedWindowRecord[],
  durationMs: number,
  utterances: readonly AsrUtterance[],
  windowMs: number,
): FusedReplayReport {
  // Both hourly rates divide by this, so the duration has to be above 0. 6 cards in 90 minutes are
  // 6 / 1.5 = 4 per hour.
  const hours = durationMs / 3_600_000;
  const cards = records.filter(({ detect }) => detect.detected);
  const own = cards.filter(({ detect }) => detect.affectsUser).length;
  const dropped = records.flatMap((record) => record.dropped ?? []);
  const latencies = records.map(({ latencyMs }) => latencyMs);
  const sum = (valueOf: (record: FusedWindowRecord) => number) =>
    records.reduce((total, record) => total + valueOf(record), 0);
  // Counts among the cards, not all windows. A card without a rating is in none of the three
  // levels, so they can add up to less than `cards`.
  const rated = (level: FusedDetect['materiality']) =>
    cards.filter(({ detect }) => detect.materiality === level).length;
  // A replay without windows must still give numbers: `|| 0` replaces a percentile that has no
  // value, and the leading 0 keeps Math.max from returning -Infinity for an empty list. A latency
  // equal to `windowMs` already counts as over budget, so 20,000 ms does for a window of 20 s.
  // Cards leave with their start in seconds, so 40,000 ms becomes `t` = 40.
  return {
    corpus,
    model,
    durationMin: roundTo(durationMs / 60_000, 1),
    windows: records.length,
    cards: cards.length,
    cardsPerHour: roundTo(cards.length / hours, 1),
    cardsAffectsUser: own,
    cardsPerHourIfGatedOnAffectsUser: roundTo(own / hours, 1),
    materiality: { high: rated('high'), medium: rated('medium'), low: rated('low') },
    noTopic: records.length - cards.length,
    utteranceCount: utterances.length,
    speakers: countSpeakers(utterances),
    totalInputTokens: sum(({ inputTokens }) => inputTokens),
    totalOutputTokens: sum(({ outputTokens }) => outputTokens),
    totalReasoningTokens: sum(({ reasoningTokens }) => reasoningTokens),
    totalCostUsd: roundTo(
      sum(({ costUsd }) => costUsd),
      6,
    ),
    latency: {
      p50: percentile(latencies, 0.5) || 0,
      p95: percentile(latencies, 0.95) || 0,
      max: Math.max(0, ...latencies),
      overBudget: latencies.filter((ms) => ms >= windowMs).length,
      windowMs,
    },
    cardTopics: cards.map(({ startMs, detect }) => ({
      t: startMs / 1000,
      mat: detect.materiality,
      affectsUser: detect.affectsUser,
      topic: detect.topic,
    })),
    droppedWindows: dropped.length,
    droppedRatePct: records.length === 0 ? 0 : roundTo((dropped.length / records.length) * 100, 1),
    droppedDetected: dropped.filter(({ detect }) => detect.detected).length,
    droppedMaxCharsPerVoicedSecond: Math.max(
      0,
      ...dropped.map(({ charsPerVoicedSecond }) => charsPerVoicedSecond ?? 0),
    ),
  };
}

/** Returns how many lines each label has, in the order in which they first speak. */
export function countSpeakers(utterances: readonly Pick<AsrUtterance, 'speaker'>[]) {
  const counts = new Map<string, number>();
  for (const { speaker } of utterances) {
    // Lines without a label are counted together under one name, so the counts add up to the
    // number of utterances.
    const label = speaker || '(blank)';
    counts.set(label, (counts.get(label) ?? 0) + 1);
  }
  return Object.fromEntries(counts);
}

export function buildTranscriptArtifact(
  meetingId: string,
  model: string,
  windowMs: number,
  utterances: readonly AsrUtterance[],
): FusedReplayTranscript {
  // toSorted returns a copy, so the caller's array keeps its order. Lines with the same time stay
  // in the order they came in.
  return {
    meetingId,
    model,
    windowMs,
    utterances: utterances.toSorted((a, b) => a.tsMs - b.tsMs),
  };
}

/** Returns a summary of the two-stage detector's report, or undefined if it isn't one. */
export function summarizeBaseline(report: unknown): BaselineSummary | undefined {
  if (!isRecord(report)) return undefined;
  const { cards, cardsPerHour, materiality } = report;
  if (typeof cards !== 'number' || typeof cardsPerHour !== 'number') return undefined;
  const detectModel = textField(report, 'detectModel');
  // Missing optional fields are left out rather than set to undefined. Cards without a topic are
  // skipped, so `cardTopics` can be shorter than `cards`.
  return {
    ...(detectModel === undefined ? {} : { detectModel }),
    cards,
    cardsPerHour,
    ...(isRecord(materiality) ? { materiality } : {}),
    cardTopics: recordsOf(report['cardTopics']).flatMap((card) => textField(card, 'topic') || []),
  };
}

/**
 * `isDropMeasured` has to come from the caller, since a report with 0 dropped windows looks the
 * same whether nothing was dropped or nothing was measured.
 */
export function renderFusedSummary(report: FusedReplayReport, isDropMeasured: boolean): string {
  const { latency, materiality, baseline } = report;
  const topics = report.cardTopics.map(
    ({ mat, affectsUser, topic }) => `[${mat}${affectsUser ? '·MINE' : ''}] ${topic}`,
  );
  return [
    '',
    `── fused-replay: ${report.corpus} ──`,
    `  windows:        ${report.windows}`,
    `  CARDS:          ${report.cards}  (${report.cardsPerHour}/hr)`,
    `  affectsUser:    ${report.cardsAffectsUser}  → gated volume: ${report.cardsPerHourIfGatedOnAffectsUser}/hr`,
    `  materiality:    high ${materiality.high} · medium ${materiality.medium} · low ${materiality.low}`,
    `  quiet windows:  ${report.noTopic}`,
    `  transcript:     ${report.utteranceCount} utt · speakers ${JSON.stringify(report.speakers)}`,
    `  reasoning tok:  ${report.totalReasoningTokens} (want ≈0)`,
    `  latency:        p50 ${latency.p50}ms · p95 ${latency.p95}ms · max ${latency.max}ms · over-budget ${latency.overBudget}/${report.windows} (budget ${latency.windowMs}ms)${latency.overBudget > 0 ? '  ⚠ REAL-TIME GATE FAILED' : ''}`,
    `  cost:           $${report.totalCostUsd}`,
    isDropMeasured
      ? `  SUPPRESSED:     ${report.droppedWindows}/${report.windows} windows (${report.droppedRatePct}%) · own-detect fired on ${report.droppedDetected} · worst ${Math.round(report.droppedMaxCharsPerVoicedSecond)} c/voiced-s`
      : '  SUPPRESSED:     not measured (pass --reportDropped for the pre-gate read)',
    baseline
      ? `  BASELINE (2-stage ${baseline.detectModel ?? '?'}): ${baseline.cards} cards (${baseline.cardsPerHour}/hr)`
      : '  baseline:       (no detect-replay report found — run detectReplay for the side-by-side)',
    `  card topics:    ${topics.join(' · ') || '(none)'}`,
  ].join('\n');
}
