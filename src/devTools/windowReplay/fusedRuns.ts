import { existsSync } from 'node:fs';
import { join } from 'node:path';

import type { AsrUtterance, FusedDetect } from '../../agent/asr/types.ts';
import { asRecord, recordsOf, textField } from '../../shared/input.ts';
import { readJsonFile } from '../../shared/jsonFile.ts';

/** The length of a replay's windows, and how much earlier talk is repeated for each of them. */
export const REPLAY_WINDOW_MS = 20_000;
export const REPLAY_PRIOR_MS = 60_000;

type Materiality = NonNullable<FusedDetect['materiality']>;

/** A window that surfaced something. */
export interface CardTopic {
  /** Where the window begins, in seconds. */
  readonly t: number;
  readonly mat?: Materiality | undefined;
  readonly affectsUser?: boolean | undefined;
  readonly topic?: string | undefined;
}

export interface BaselineSummary {
  readonly detectModel?: string;
  readonly cards: number;
  readonly cardsPerHour: number;
  readonly materiality?: object;
  readonly cardTopics: readonly string[];
}

/**
 * The result of a recorded meeting with one model. The cloud model's run is the reference for all
 * others.
 */
export interface FusedReplayReport {
  readonly corpus: string;
  readonly model: string;
  readonly durationMin: number;
  readonly windows: number;
  readonly cards: number;
  readonly cardsPerHour: number;
  readonly cardsAffectsUser: number;
  readonly cardsPerHourIfGatedOnAffectsUser: number;
  readonly materiality: Readonly<Record<Materiality, number>>;
  readonly noTopic: number;
  readonly utteranceCount: number;
  readonly speakers: Readonly<Record<string, number>>;
  readonly totalInputTokens: number;
  readonly totalOutputTokens: number;
  readonly totalReasoningTokens: number;
  readonly totalCostUsd: number;
  readonly latency: {
    readonly p50: number;
    readonly p95: number;
    readonly max: number;
    /**
     * Windows that took at least as long as they last. In a live meeting, these would never catch up.
     */
    readonly overBudget: number;
    readonly windowMs: number;
  };
  readonly cardTopics: readonly CardTopic[];
  readonly droppedWindows: number;
  readonly droppedRatePct: number;
  readonly droppedDetected: number;
  readonly droppedMaxCharsPerVoicedSecond: number;
  /** The same meeting with the two-stage detector. */
  readonly baseline?: BaselineSummary;
}

/** What was said, saved next to the report. Times count from the start of the recording. */
export interface FusedReplayTranscript {
  readonly meetingId: string;
  readonly model: string;
  readonly windowMs: number;
  readonly utterances: readonly AsrUtterance[];
}

export type HeardUtterance = Pick<AsrUtterance, 'speaker' | 'text' | 'isZarn' | 'tsMs'>;

/**
 * Returns the paths of a run's files. `suffix` distinguishes the runs of other models; the reference
 * has none.
 */
export function fusedRunFiles(runsDir: string, bundle: string, suffix = '') {
  const name = join(runsDir, `fused-replay-${bundle}${suffix}`);
  return {
    report: `${name}.json`,
    transcript: `${name}.transcript.json`,
    /** Only exists until the run is finished. */
    replies: `${name}.replies.jsonl`,
  };
}

/** Returns the run that others are measured by, or undefined if one of its files is missing. */
export async function readReferenceRun(runsDir: string, bundle: string) {
  const files = fusedRunFiles(runsDir, bundle);
  if (!existsSync(files.report) || !existsSync(files.transcript)) return undefined;
  return {
    report: await readRunReport(files.report),
    utterances: await readHeardUtterances(files.transcript),
  };
}

export async function readRunReport(path: string): Promise<FusedReplayReport> {
  const report = await readJsonFile(path);
  if (!Array.isArray(asRecord(report)['cardTopics']))
    throw new Error(`${path} isn't a replay report`);
  return report as FusedReplayReport;
}

/** Returns the lines of a transcript file from any of the tools. */
export async function readHeardUtterances(path: string): Promise<HeardUtterance[]> {
  return recordsOf(asRecord(await readJsonFile(path))['utterances']).map((line) => ({
    speaker: textField(line, 'speaker') ?? '',
    text: textField(line, 'text') ?? '',
    isZarn: line['isZarn'] === true,
    tsMs: typeof line['tsMs'] === 'number' ? line['tsMs'] : 0,
  }));
}

/**
 * Returns the length of a report's windows. Reports of earlier builds don't include it, and get
 * `otherwise`.
 */
export function windowMsOf(report: FusedReplayReport, otherwise: number): number {
  const { windowMs } = (report.latency as FusedReplayReport['latency'] | undefined) ?? {};
  return windowMs !== undefined && windowMs > 0 ? windowMs : otherwise;
}

/** Returns the number of the window that a card belongs to, from 0. */
export function slotOf({ t }: Pick<CardTopic, 't'>, windowMs: number): number {
  return Math.round((t * 1000) / windowMs);
}

interface WindowTextOptions {
  /** The name for a speaker without a label. */
  readonly unnamedSpeaker: string;
  readonly separator?: string;
  /** Added after the engineer's name. */
  readonly engineerMark?: string;
}

/** Returns what was said in the window that starts at this time. */
export function windowText(
  utterances: readonly HeardUtterance[],
  startMs: number,
  windowMs: number,
  { unnamedSpeaker, separator = '\n', engineerMark = '' }: WindowTextOptions,
): string {
  return utterances
    .filter(({ tsMs, text }) => tsMs >= startMs && tsMs < startMs + windowMs && text.trim() !== '')
    .map(
      ({ speaker, text, isZarn }) =>
        `${speaker.trim() || unnamedSpeaker}${isZarn ? engineerMark : ''}: ${text.trim()}`,
    )
    .join(separator);
}
