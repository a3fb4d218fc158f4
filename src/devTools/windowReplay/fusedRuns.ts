import { existsSync } from 'node:fs';
import { join } from 'node:path';

import type { AsrUtterance, FusedDetect } from '../../agent/asr/types.ts';
import { asRecord, recordsOf, textField } from '../../shared/input.ts';
import { readJsonFile } from '../../shared/jsonFile.ts';

/** The length of a replay's windows, and how much of what was said before them is told again. */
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

/** What a recorded meeting became under one model. The cloud model's run is what others are held against. */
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
    /** Windows that took as long as they last: live, they would never catch up. */
    readonly overBudget: number;
    readonly windowMs: number;
  };
  readonly cardTopics: readonly CardTopic[];
  readonly droppedWindows: number;
  readonly droppedRatePct: number;
  readonly droppedDetected: number;
  readonly droppedMaxCharsPerVoicedSecond: number;
  /** The same meeting under the two-stage detector. */
  readonly baseline?: BaselineSummary;
}

/** What was said, beside the report; times count from the recording's start. */
export interface FusedReplayTranscript {
  readonly meetingId: string;
  readonly model: string;
  readonly windowMs: number;
  readonly utterances: readonly AsrUtterance[];
}

export type HeardUtterance = Pick<AsrUtterance, 'speaker' | 'text' | 'isZarn' | 'tsMs'>;

/** `suffix` tells apart the runs of other models; the reference has none. */
export function fusedRunFiles(runsDir: string, bundle: string, suffix = '') {
  const name = join(runsDir, `fused-replay-${bundle}${suffix}`);
  return {
    report: `${name}.json`,
    transcript: `${name}.transcript.json`,
    /** Only while a run isn't finished. */
    replies: `${name}.replies.jsonl`,
  };
}

/** The run that others are measured by; nothing while one of its files is missing. */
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
    throw new Error(`${path} is no replay report`);
  return report as FusedReplayReport;
}

/** The lines of a transcript file of any of the tools. */
export async function readHeardUtterances(path: string): Promise<HeardUtterance[]> {
  return recordsOf(asRecord(await readJsonFile(path))['utterances']).map((line) => ({
    speaker: textField(line, 'speaker') ?? '',
    text: textField(line, 'text') ?? '',
    isZarn: line['isZarn'] === true,
    tsMs: typeof line['tsMs'] === 'number' ? line['tsMs'] : 0,
  }));
}

/** Reports of earlier builds don't say how long their windows were. */
export function windowMsOf(report: FusedReplayReport, otherwise: number): number {
  const { windowMs } = (report.latency as FusedReplayReport['latency'] | undefined) ?? {};
  return windowMs !== undefined && windowMs > 0 ? windowMs : otherwise;
}

/** Which of the run's windows a card belongs to, from 0. */
export function slotOf({ t }: Pick<CardTopic, 't'>, windowMs: number): number {
  return Math.round((t * 1000) / windowMs);
}

export interface WindowTextOptions {
  /** What a speaker without a label is called. */
  readonly nobody: string;
  readonly joiner?: string;
  /** Stands behind the engineer's name. */
  readonly engineerMark?: string;
}

/** What was said in the window that begins there. */
export function windowText(
  utterances: readonly HeardUtterance[],
  startMs: number,
  windowMs: number,
  { nobody, joiner = '\n', engineerMark = '' }: WindowTextOptions,
): string {
  return utterances
    .filter(({ tsMs, text }) => tsMs >= startMs && tsMs < startMs + windowMs && text.trim() !== '')
    .map(
      ({ speaker, text, isZarn }) =>
        `${speaker.trim() || nobody}${isZarn ? engineerMark : ''}: ${text.trim()}`,
    )
    .join(joiner);
}
