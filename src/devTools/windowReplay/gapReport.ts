/*
 * Measures how far a candidate run is from the reference run. The cards of both are first turned
 * into spans of time and matched by overlap; the resulting metrics and the judge's verdicts on the
 * cards then go into one report, which is rendered as text at the end. The metrics are passed in
 * rather than computed again, so they have to come from the same two runs as the report.
 */
import { meanOf, roundTo, shareOf } from '../../shared/figures.ts';
import { type FusedReplayReport, slotOf, windowMsOf } from './fusedRuns.ts';
import { JUDGE_PROMPT_VERSION, type JudgedCard } from './judgeCard.ts';

export interface RunMetrics {
  readonly cards: number;
  readonly cardsPerHour: number;
  readonly affectsUser: number;
  readonly distinctSpeakers: number;
  readonly utterances: number;
  /** Cards whose topic the run had already surfaced. */
  readonly dupTopics: number;
}

/** How well the candidate noticed things in the same places as the reference. */
export interface DetectAlignment {
  /**
   * Windows are counted here, not cards, and `tp` counts those of the candidate. If window lengths
   * differ, `tp` + `fn` needn't be the number of the reference's windows.
   */
  readonly tp: number;
  readonly fp: number;
  readonly fn: number;
  readonly precision: number;
  readonly recall: number;
  readonly f1: number;
}

export interface JudgeAggregate {
  /** The number of cards with a readable verdict. */
  readonly count: number;
  readonly avgWorthSurfacing: number;
  readonly avgTopicAccuracy: number;
  readonly lowWorthCount: number;
}

type GapMetrics = ReturnType<typeof detectMetrics>;
export type FusedGapReport = ReturnType<typeof buildGapReport>;

/** Compares two runs. `windowMs` is for a report that doesn't include the length of its windows. */
export function detectMetrics(
  local: FusedReplayReport,
  gold: FusedReplayReport,
  windowMs: number,
): { local: RunMetrics; gold: RunMetrics; alignment: DetectAlignment } {
  const found = surfacedSpans(local, windowMs);
  const expected = surfacedSpans(gold, windowMs);
  // Any overlap is enough, but windows that just touch don't match, since a span's end isn't part
  // of it: 0 to 20 s and 20 to 40 s are apart.
  const isMet = (spans: readonly Span[]) => (one: Span) =>
    spans.some(({ from, to }) => one.from < to && from < one.to);
  const tp = found.filter(isMet(expected)).length;
  // Counted from the reference's side, because matches needn't be one to one. Candidate windows
  // from 0 to 20 s and 20 to 40 s both overlap a reference window from 0 to 30 s: `tp` is 2, but
  // `met` is 1. Using `tp` for the recall would give 2.
  const met = expected.filter(isMet(found)).length;
  const precision = shareOf(tp, found.length);
  const recall = shareOf(met, expected.length);
  const f1 = shareOf(2 * precision * recall, precision + recall);
  return {
    local: runMetrics(local),
    gold: runMetrics(gold),
    alignment: {
      tp,
      fp: found.length - tp,
      fn: expected.length - met,
      precision,
      recall,
      f1,
    },
  };
}

interface Span {
  readonly from: number;
  readonly to: number;
}

/**
 * Returns the times of the windows that surfaced something, since two runs may have cut the meeting
 * differently.
 */
function surfacedSpans(report: FusedReplayReport, otherwise: number): Span[] {
  const windowMs = windowMsOf(report, otherwise);
  // Several cards of one window make one span, so they can't be matched more than once. With
  // windows of 20 s, `t` = 40 gives slot 2, which is 40 to 60 s.
  const slots = new Set(report.cardTopics.map((card) => slotOf(card, windowMs)));
  return [...slots].map((slot) => ({ from: slot * windowMs, to: (slot + 1) * windowMs }));
}

function runMetrics(report: FusedReplayReport): RunMetrics {
  // Cards without a topic are dropped first, or they would count as repeats of each other.
  const topics = report.cardTopics
    .map(({ topic }) => topic?.trim().toLowerCase())
    .filter((topic) => topic);
  return {
    cards: report.cards,
    cardsPerHour: report.cardsPerHour,
    affectsUser: report.cardsAffectsUser,
    distinctSpeakers: Object.keys(report.speakers ?? {}).length,
    utterances: report.utteranceCount,
    dupTopics: topics.length - new Set(topics).size,
  };
}

export function buildGapReport(
  corpus: string,
  local: FusedReplayReport,
  gold: FusedReplayReport,
  metrics: GapMetrics,
  localCards: readonly JudgedCard[],
  goldCards: readonly JudgedCard[],
) {
  const judge = {
    local: aggregate(localCards),
    gold: aggregate(goldCards),
    cards: { local: localCards, gold: goldCards },
  };
  // The differences don't all point the same way: cards per hour are candidate minus reference,
  // while the judge's gaps are reference minus candidate. With averages of 1.5 for the reference
  // and 1.2 for the candidate, the gap is 0.3, so a positive one means that the candidate scored
  // lower.
  return {
    corpus,
    judgePromptVersion: JUDGE_PROMPT_VERSION,
    generatedFrom: { local: local.model, gold: gold.model },
    metrics,
    judge,
    gaps: {
      overSurfacingCardsPerHour: roundTo(local.cardsPerHour - gold.cardsPerHour, 1),
      detectPrecision: roundTo(metrics.alignment.precision, 3),
      detectRecall: roundTo(metrics.alignment.recall, 3),
      worthSurfacingGap: roundTo(judge.gold.avgWorthSurfacing - judge.local.avgWorthSurfacing, 3),
      topicAccuracyGap: roundTo(judge.gold.avgTopicAccuracy - judge.local.avgTopicAccuracy, 3),
    },
    note: 'Perception-only (Cliff #1 over-surfacing). Altitude (Cliff #2) is a gather-body property, deferred to a gather-judge.',
  };
}

function aggregate(cards: readonly JudgedCard[]): JudgeAggregate {
  // An unreadable verdict carries scores of 0, so including it would look like a bad card. With
  // one card at 2 and one unreadable, the average is 2 over a `count` of 1.
  const judged = cards.filter(({ isUnreadable }) => !isUnreadable);
  const mean = (valueOf: (card: JudgedCard) => number) => meanOf(judged.map(valueOf));
  return {
    count: judged.length,
    avgWorthSurfacing: mean(({ worthSurfacing }) => worthSurfacing),
    avgTopicAccuracy: mean(({ topicAccuracy }) => topicAccuracy),
    lowWorthCount: judged.filter(({ worthSurfacing }) => worthSurfacing === 0).length,
  };
}

export function renderGapSummary(report: FusedGapReport): string {
  const { metrics, judge, gaps, generatedFrom } = report;
  const { local, gold, alignment } = metrics;
  const two = (value: number) => value.toFixed(2);
  // Counted from the cards of both runs, since the averages don't show how many verdicts were left
  // out.
  const unread = [...judge.cards.local, ...judge.cards.gold].filter((card) => card.isUnreadable);
  return [
    `── fused gap judge: ${report.corpus} (${report.judgePromptVersion}) ──`,
    `  local=${generatedFrom.local}  vs  gold=${generatedFrom.gold}`,
    `  cards/hr:      local ${local.cardsPerHour}  vs  gold ${gold.cardsPerHour}   (Δ ${gaps.overSurfacingCardsPerHour})`,
    `  detect vs gold: precision ${two(alignment.precision)} · recall ${two(alignment.recall)} · F1 ${two(alignment.f1)}  (tp ${alignment.tp}/fp ${alignment.fp}/fn ${alignment.fn})`,
    `  worthSurfacing: local ${two(judge.local.avgWorthSurfacing)} (${judge.local.lowWorthCount} junk)  vs  gold ${two(judge.gold.avgWorthSurfacing)} (${judge.gold.lowWorthCount} junk)   (gap ${gaps.worthSurfacingGap})`,
    `  topicAccuracy:  local ${two(judge.local.avgTopicAccuracy)}  vs  gold ${two(judge.gold.avgTopicAccuracy)}   (gap ${gaps.topicAccuracyGap})`,
    `  name-drift:    distinct speaker labels — local ${local.distinctSpeakers}  vs  gold ${gold.distinctSpeakers}`,
    `  parity:        utterances local ${local.utterances}  vs  gold ${gold.utterances} · dup topics local ${local.dupTopics}`,
    ...(unread.length > 0
      ? [`  ⚠ ${unread.length} verdicts couldn't be read and aren't counted`]
      : []),
    `  ${report.note}`,
  ].join('\n');
}
