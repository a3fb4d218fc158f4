import {
  classifyDetectNegative,
  type DetectDedup,
  type DetectNegativeReason,
} from '../perception/detectNegatives.ts';
import type { AsrUtterance, AsrWindowInput, FusedDetect } from '../types.ts';

/** One window as the model saw it, together with the result. A replay needs nothing else. */
export interface CaptureDumpRow {
  readonly windowStartMs: number;
  readonly audioWavBase64: string;
  /** As sent by the page, even if the model call left it out. */
  readonly frameJpegBase64?: string;
  readonly names: readonly string[];
  readonly terms?: readonly string[];
  readonly selfName?: string;
  readonly priorTranscript?: string;
  readonly alreadySurfacedTitles: readonly string[];
  /** The verdict and the lines of whichever service ran. The field names are older than that choice. */
  readonly geminiDetect?: FusedDetect;
  readonly geminiUtterances?: readonly AsrUtterance[];
  /** A final row replaces the raw row of its window. */
  readonly phase?: 'raw' | 'final';
  readonly detectNegative?: DumpDetectNegative;
}

/** Why a window surfaced nothing, including the topic, which telemetry must not contain. */
export interface DumpDetectNegative {
  readonly reason: DetectNegativeReason;
  readonly topicConsidered?: string;
  readonly affectsUser?: true;
  readonly materiality?: NonNullable<FusedDetect['materiality']>;
}

export function buildDumpRow(
  window: AsrWindowInput,
  detect?: FusedDetect,
  utterances: readonly AsrUtterance[] = [],
  phase?: CaptureDumpRow['phase'],
  detectNegative?: DumpDetectNegative,
): CaptureDumpRow {
  const { frameJpegBase64, terms = [], selfName, priorTranscript } = window;
  return {
    windowStartMs: window.windowStartMs,
    audioWavBase64: window.audioWavBase64,
    ...(frameJpegBase64 ? { frameJpegBase64 } : {}),
    names: window.names ?? [],
    ...(terms.length > 0 ? { terms } : {}),
    ...(selfName ? { selfName } : {}),
    ...(priorTranscript ? { priorTranscript } : {}),
    alreadySurfacedTitles: window.alreadySurfacedTitles ?? [],
    ...(detect ? { geminiDetect: detect } : {}),
    ...(utterances.length > 0 ? { geminiUtterances: utterances } : {}),
    ...(phase ? { phase } : {}),
    ...(detectNegative ? { detectNegative } : {}),
  };
}

export function buildDumpDetectNegative(
  verdict: FusedDetect,
  dedup?: DetectDedup,
): DumpDetectNegative {
  const topicConsidered = verdict.topic?.trim();
  return {
    reason: classifyDetectNegative(verdict, dedup),
    ...(topicConsidered ? { topicConsidered } : {}),
    ...(verdict.affectsUser ? { affectsUser: true } : {}),
    ...(verdict.materiality ? { materiality: verdict.materiality } : {}),
  };
}
