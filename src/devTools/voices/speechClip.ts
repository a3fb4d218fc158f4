import { wholeTenths } from '../../agent/asr/audio/voicedFrames.ts';
import { frameCount, frameRms } from '../../agent/asr/audio/wav.ts';
import { extractChannel } from '../../agent/asr/perception/windowVoices.ts';
import type { PcmAudio } from '../../shared/encodeWav.ts';
import type { Span } from './spans.ts';

/*
 * Detects from the audio alone where the others speak. It must measure exactly what the reference
 * instrument measures: after any change here, `validateSpeechClip` must find no difference. The live
 * path has its own thresholds, which may change.
 */
export const FRAME_MS = 100;
/** A frame is voiced if the louder channel reaches this level, in 16-bit sample units. */
export const VOICED_FLOOR = 250;
/** How many times louder than the other a channel must be to own a frame or an onset. */
export const FAR_MARGIN = 1.5;
/** How much voiced time at the start of a span decides who begins it. */
export const ONSET_MS = 2500;
export const PURITY_MIN = 0.85;
export const MIN_VOICED_FRAMES = 3;

/** The levels of both channels over 100 ms. */
export interface Frame {
  readonly r0: number;
  readonly r1: number;
}

export interface SpanAnalysis {
  readonly voiced: number;
  readonly rms0: number;
  readonly rms1: number;
  /** The frames in which this channel is the louder one. Ties go to the engineer's channel. */
  readonly win0: number;
  readonly win1: number;
  /** The share of frames won by the channel that wins more often. */
  readonly purity: number;
  readonly onsetVoiced: number;
  readonly onsetWin0: number;
  readonly onsetWin1: number;
  readonly onsetRms0: number;
  readonly onsetRms1: number;
  readonly onsetPurity: number;
}

/** The parts of a span in which the others speak. */
interface SpeechClip {
  readonly intervals: readonly Span[];
  readonly ms: number;
  readonly voicedMs: number;
  readonly spanMs: number;
  /** The others' share of the voiced time. */
  readonly farPurity: number;
}

/**
 * Returns the levels of all whole frames, from the start of the span. A remainder at the end is
 * dropped.
 */
export function frames(audio: PcmAudio, startMs: number, endMs: number): Frame[] {
  const at = (ms: number) => Math.floor((ms / 1000) * audio.sampleRate);
  const [first, end] = [Math.max(0, at(startMs)), Math.min(frameCount(audio), at(endMs))];
  return wholeTenths(audio, first, end).map(([from, to]) => ({
    r0: frameRms(audio, 0, from, to),
    r1: frameRms(audio, 1, from, to),
  }));
}

export function isVoiced({ r0, r1 }: Frame): boolean {
  return Math.max(r0, r1) >= VOICED_FLOOR;
}

export function analyseSpan(
  audio: PcmAudio,
  startMs: number,
  endMs: number,
): SpanAnalysis | undefined {
  if (startMs >= endMs) return undefined;
  const voiced = frames(audio, startMs, endMs).filter(isVoiced);
  const onset = measure(voiced.slice(0, Math.ceil(ONSET_MS / FRAME_MS)));
  return {
    ...measure(voiced),
    onsetVoiced: onset.voiced,
    onsetWin0: onset.win0,
    onsetWin1: onset.win1,
    onsetRms0: onset.rms0,
    onsetRms1: onset.rms1,
    onsetPurity: onset.purity,
  };
}

function measure(some: readonly Frame[]) {
  const voiced = some.length;
  const count = Math.max(1, voiced);
  const win0 = some.filter(({ r0, r1 }) => r0 > r1).length;
  const win1 = voiced - win0;
  return {
    voiced,
    rms0: Math.sqrt(some.reduce((sum, { r0 }) => sum + r0 * r0, 0) / count),
    rms1: Math.sqrt(some.reduce((sum, { r1 }) => sum + r1 * r1, 0) / count),
    win0,
    win1,
    purity: Math.max(win0, win1) / count,
  };
}

/** Returns whose channel owns the beginning of the span. */
export function oracleLabel(
  analysis: SpanAnalysis | undefined,
  margin: number = FAR_MARGIN,
): 'SELF' | 'OTHER' | 'UNKNOWN' {
  if (!analysis || analysis.onsetVoiced < MIN_VOICED_FRAMES) return 'UNKNOWN';
  const { onsetPurity, onsetRms0, onsetRms1 } = analysis;
  if (onsetPurity < PURITY_MIN) return 'UNKNOWN';
  if (onsetRms1 >= margin * onsetRms0) return 'SELF';
  return onsetRms0 >= margin * onsetRms1 ? 'OTHER' : 'UNKNOWN';
}

/**
 * Returns where in a span the others speak. Gaps are never bridged, since silence would then count as
 * somebody's speech again.
 */
export function clipToFarSpeech(
  audio: PcmAudio,
  startMs: number,
  endMs: number,
  far: number,
  margin: number = FAR_MARGIN,
): SpeechClip {
  const intervals: Span[] = [];
  let [voiced, spoken] = [0, 0];
  for (const [index, frame] of frames(audio, startMs, endMs).entries()) {
    if (!isVoiced(frame)) continue;
    voiced += 1;
    const [farLevel, nearLevel] = far === 0 ? [frame.r0, frame.r1] : [frame.r1, frame.r0];
    if (farLevel < margin * Math.max(nearLevel, 1e-9)) continue;
    spoken += 1;
    const a = startMs + index * FRAME_MS;
    const last = intervals.at(-1);
    if (last?.b === a) intervals[intervals.length - 1] = { a: last.a, b: a + FRAME_MS };
    else intervals.push({ a, b: a + FRAME_MS });
  }
  return {
    intervals,
    ms: spoken * FRAME_MS,
    voicedMs: voiced * FRAME_MS,
    spanMs: Math.max(0, endMs - startMs),
    farPurity: voiced > 0 ? spoken / voiced : 0,
  };
}

/** Returns what the others say in the clip, without the gaps. */
export function clippedPcm(
  audio: PcmAudio,
  { intervals }: Pick<SpeechClip, 'intervals'>,
  far: number,
): Float32Array {
  const pieces = intervals.map(({ a, b }) => extractChannel(audio, far, a / 1000, b / 1000));
  const joined = new Float32Array(pieces.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const piece of pieces) {
    joined.set(piece, at);
    at += piece.length;
  }
  return joined;
}
