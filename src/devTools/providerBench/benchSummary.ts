/*
 * Turns the results of the bench's three stages into one Markdown text. Each stage has its own
 * table builder that returns an array of lines, and the lines are joined only at the end, so a
 * stage without legs leaves no trace. Unknown figures pass through two small formatters that print
 * a dash, which keeps them distinct from a real zero. The progress lines on the console use the
 * same formatters. The gather stage also gets a list that shows every leg's card for the same
 * window together.
 */
import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import { pointsOf } from '../../data/memory/cardContents.ts';
import type { DetectLegResult } from './detectLeg.ts';
import type { GatherLegResult } from './gatherLeg.ts';
import type { AsrLegResult } from './speechLeg.ts';

/**
 * Grows while the bench runs: each leg takes one slot in the array of its stage, and an array
 * stays empty if its stage isn't run.
 */
export interface ProviderBenchReport {
  readonly generatedAt: string;
  readonly corpus: { readonly dumps: number; readonly windows: number; readonly fired: number };
  readonly detect: DetectLegResult[];
  readonly gather: GatherLegResult[];
  readonly asr: AsrLegResult[];
}

const PROVIDER_NAMES = { openai: 'OpenAI', anthropic: 'Anthropic', google: 'Google' };

/** Formats the report as Markdown, for people to read. */
export function renderBenchSummary(
  { corpus, detect, gather, asr }: ProviderBenchReport,
  brain: keyof typeof PROVIDER_NAMES,
): string {
  return [
    `# ${PROVIDER_NAMES[brain]} brain bench — cost & quality vs Gemini`,
    '',
    `Corpus: ${corpus.dumps} dumps · ${corpus.windows} windows · ${corpus.fired} Gemini-fired.`,
    '',
    ...(detect.length > 0 ? detectTable(detect) : []),
    ...(gather.length > 0 ? [...gatherTable(gather), ...cardsSideBySide(gather)] : []),
    ...(asr.length > 0 ? speechTable(asr) : []),
  ].join('\n');
}

/**
 * Four decimals keep the cost of a single window visible: 0.00123 becomes $0.0012, where two
 * decimals would give $0.00.
 */
export function usd(amount: number | undefined): string {
  return amount === undefined ? '—' : `$${amount.toFixed(4)}`;
}

export function share(value: number | undefined): string {
  return value === undefined ? '—' : value.toFixed(2);
}

/** Failures are shown next to the figures, which don't include them. */
const failed = ({ errored }: { readonly errored: number }) =>
  errored > 0 ? ` (${errored} failed)` : '';

function detectTable(legs: readonly DetectLegResult[]): string[] {
  return [
    '## Detect (vs frozen Gemini detect = reference)',
    '',
    '| model | effort | P | R | F1 | fired | cost | $/window |',
    '|---|---|---|---|---|---|---|---|',
    ...legs.map((leg) => {
      // The score is missing when every call failed. The three figures and the fired column then
      // show dashes. Otherwise the fired column compares counts: 8/10 means that this model fired
      // 8 times and the reference 10 times.
      const { model, reasoningEffort = 'default', score } = leg;
      const fired = score ? `${score.predFired}/${score.refFired}` : '—';
      const scores = [score?.precision, score?.recall, score?.f1].map(share).join(' | ');
      return `| ${model} | ${reasoningEffort} | ${scores} | ${fired}${failed(leg)} | ${usd(leg.totalCostUsd)} | ${usd(leg.costPerWindowUsd)} |`;
    }),
    '',
  ];
}

function gatherTable(legs: readonly GatherLegResult[]): string[] {
  return [
    `## Gather (${legs[0]?.rows.length ?? 0} fired windows · detect held constant)`,
    '',
    '| leg | effort | emitted | total cost | avg $/gather | tool calls |',
    '|---|---|---|---|---|---|',
    ...legs.map((leg) => {
      // Failed windows are taken out of the denominator: with 12 rows, 2 failures and 7 cards the
      // cell reads "7/10 (2 failed)". The tool calls are summed over all rows, failed ones
      // included.
      const { provider, model, reasoningEffort = 'default', rows, emitted, errored } = leg;
      const calls = rows.reduce((sum, { toolCalls }) => sum + toolCalls, 0);
      return `| ${provider}/${model} | ${reasoningEffort} | ${emitted}/${rows.length - errored}${failed(leg)} | ${usd(leg.totalCostUsd)} | ${usd(leg.avgCostPerGatherUsd)} | ${calls} |`;
    }),
    '',
  ];
}

/** Every leg ran over the same windows in the same order. */
function cardsSideBySide(legs: readonly GatherLegResult[]): string[] {
  // The original index is stored before sorting, because the other legs' rows are found by
  // position. Looking them up by sorted position would put cards of different windows side by
  // side.
  const windows = (legs[0]?.rows ?? []).map((row, index) => ({ ...row, index }));
  const blocks = windows
    .toSorted((one, other) => one.windowStartMs - other.windowStartMs)
    .flatMap(({ windowStartMs, refTopic = '?', index }) => [
      `**window ${Math.round(windowStartMs / 1000)}s** — topic: _${refTopic}_`,
      ...legs.map(({ provider, model, reasoningEffort, rows }) => {
        // May be undefined if this leg has fewer rows than the first one, hence the optional
        // access below.
        const row = rows[index];
        const effort = reasoningEffort ? ` (${reasoningEffort})` : '';
        const shown = row?.ok ? cardOneLiner(row.card) : `(failed: ${row?.errorCode ?? '?'})`;
        return `- ${provider}/${model}${effort}: ${shown}`;
      }),
      '',
    ]);
  return ['### Cards side-by-side (human quality gate)', '', ...blocks];
}

function cardOneLiner(card: SurfacingCardPayload | null): string {
  if (!card) return '(no card)';
  // Two points are enough to compare cards on one line.
  const items = pointsOf(card).slice(0, 2);
  return `**${card.title || '(untitled)'}** — ${items.join(' · ')}`;
}

function speechTable(legs: readonly AsrLegResult[]): string[] {
  return [
    '## ASR (vs frozen Gemini transcript = reference)',
    '',
    '| model | mean overlap | audio min | cost | $/min |',
    '|---|---|---|---|---|',
    ...legs.map(
      (leg) =>
        `| ${leg.model} | ${share(leg.meanOverlap)}${failed(leg)} | ${(leg.totalAudioSec / 60).toFixed(1)} | ${usd(leg.totalCostUsd)} | ${usd(leg.costPerMinuteUsd)} |`,
    ),
    '',
    '_Overlap is Jaccard word-set similarity, not WER — a coarse "same content?" signal. Read the paired transcripts in report.json for the real judgement._',
    '',
  ];
}
