/*
 * Sends recorded audio to another transcription service and compares its text with the transcript
 * from the recording. The windows are handled one at a time, and each adds a row with its length,
 * both texts, their overlap and its cost. Failures become rows too, but the summary skips them
 * when it adds up time, overlap and money.
 */
import { readWav, wavSeconds } from '../../agent/asr/audio/wav.ts';
import {
  parseDiarizedSegments,
  type TranscribePort,
} from '../../agent/asr/services/openaiTranscription.ts';
import { errorText } from '../../shared/errors.ts';
import { cutText } from '../../shared/text.ts';
import { jaccard } from '../pacedReplay/scoreCards.ts';
import { costOf, type LegProgress, type OnWindow } from './benchEngine.ts';
import type { BenchWindow } from './benchWindows.ts';

export interface AsrWindowResult {
  readonly windowStartMs: number;
  readonly audioSec: number;
  readonly refText: string;
  readonly hypText: string;
  /** How many words the two texts share, from 0 to 1. */
  readonly overlap: number;
  readonly costUsd: number;
  readonly errored?: true;
  readonly error?: string;
}

export interface AsrLegResult extends LegProgress {
  readonly model: string;
  readonly rows: readonly AsrWindowResult[];
  readonly totalAudioSec: number;
  /** Undefined if no window was transcribed. */
  readonly meanOverlap?: number | undefined;
  readonly totalCostUsd?: number | undefined;
  /**
   * The price that was passed in, not a figure worked out from the rows.
   */
  readonly costPerMinuteUsd: number;
}

/**
 * Has another service transcribe the recorded windows. Failed windows cost nothing, and are left out of
 * all figures.
 */
export async function runAsrLeg(
  windows: readonly BenchWindow[],
  model: string,
  transcribe: TranscribePort,
  perMinuteUsd: number,
  onWindow?: OnWindow<AsrLegResult>,
): Promise<AsrLegResult> {
  const rows: AsrWindowResult[] = [];
  for (const { windowStartMs, transcript: refText, read } of windows) {
    const wav = Buffer.from(read().audioWavBase64, 'base64');
    const decoded = readWav(wav);
    // Audio that can't be decoded counts as 0 seconds, and so costs 0 as well.
    const audioSec = decoded ? wavSeconds(decoded) : 0;
    const known = { windowStartMs, audioSec, refText };
    try {
      const { response } = await transcribe(wav);
      const hypText = parseDiarizedSegments(response)
        .map(({ speaker, text }) => (speaker ? `${speaker}: ${text}` : text))
        .join('\n');
      // Worked out from the length, not reported by the service: 90 seconds at $0.01 a minute cost
      // $0.015.
      const costUsd = (audioSec / 60) * perMinuteUsd;
      rows.push({ ...known, hypText, overlap: wordOverlap(refText, hypText), costUsd });
    } catch (failure) {
      const error = cutText(errorText(failure), 120);
      rows.push({ ...known, hypText: '', overlap: 0, costUsd: 0, errored: true, error });
    }
    await onWindow?.(() => legOf(windows, model, perMinuteUsd, rows));
  }
  return legOf(windows, model, perMinuteUsd, rows);
}

function legOf(
  { length: asked }: readonly BenchWindow[],
  model: string,
  perMinuteUsd: number,
  rows: readonly AsrWindowResult[],
): AsrLegResult {
  const heard = rows.filter(({ errored }) => !errored);
  const progress = { asked, errored: rows.length - heard.length };
  // Adds up one figure over the transcribed windows alone. The mean below is unweighted, so a
  // short window counts as much as a long one.
  const sum = (figure: 'audioSec' | 'overlap') =>
    heard.reduce((total, row) => total + row[figure], 0);
  return {
    model,
    rows,
    ...progress,
    totalAudioSec: sum('audioSec'),
    meanOverlap: heard.length > 0 ? sum('overlap') / heard.length : undefined,
    totalCostUsd: costOf(heard, progress).total,
    costPerMinuteUsd: perMinuteUsd,
  };
}

function wordOverlap(one: string, other: string): number {
  // Ignores case, repeated words and single characters. `match` returns null for a text without
  // words, which gives an empty set.
  const words = (text: string) => new Set(text.toLowerCase().match(/[a-z0-9']{2,}/g));
  const [a, b] = [words(one), words(other)];
  // Two texts without words agree completely, and the check avoids dividing 0 by 0. "Deploy the
  // fix" and "deploy a fix" share 2 of 3 different words, about 0.67.
  return a.size + b.size === 0 ? 1 : jaccard(a, b);
}
