import type { AsrUtterance, FusedDetect } from '../../agent/asr/types.ts';
import { percentile, roundTo } from '../../shared/figures.ts';

/** What one model made of a window. A failed call is no verdict. */
export interface ArmResult {
  readonly utterances: readonly AsrUtterance[];
  readonly detect?: FusedDetect | undefined;
  readonly failed: boolean;
}

/** One window, with the results of the live model and of the two arms that are being tried. */
export interface ShadowWindow {
  readonly tMs: number;
  /** Its position in the meeting. */
  readonly index: number;
  readonly gemini: ArmResult;
  readonly base: ArmResult;
  readonly lora: ArmResult;
}

type Source = 'gemini' | 'base' | 'lora';

const fired = ({ detect }: ArmResult): boolean => detect?.detected === true;
const isMine = ({ detect }: ArmResult): boolean => detect?.affectsUser === true;

function firedIndices(windows: readonly ShadowWindow[], source: Source): Set<number> {
  return new Set(windows.filter((window) => fired(window[source])).map(({ index }) => index));
}

/** A topic that spans two windows may be noticed in either of them. */
const isNear = (indices: ReadonlySet<number>, index: number): boolean =>
  [index - 1, index, index + 1].some((near) => indices.has(near));

/** Compares where an arm noticed something with where the live model did. */
export function scoreArm(windows: readonly ShadowWindow[], arm: 'base' | 'lora') {
  const own = firedIndices(windows, arm);
  const live = firedIndices(windows, 'gemini');
  const failed = new Set(windows.filter((one) => one[arm].failed).map(({ index }) => index));
  const extra = [...own].filter((index) => !live.has(index));
  const miss = [...live].filter((index) => !own.has(index) && !failed.has(index));
  return {
    fires: own.size,
    geminiFires: live.size,
    agree: own.size - extra.length,
    extra: extra.length,
    miss: miss.length,
    tolerant: {
      extra: extra.filter((index) => !isNear(live, index)).length,
      miss: miss.filter((index) => !isNear(own, index)).length,
    },
    failed: failed.size,
  };
}

/** Returns the figures that depend on the two channels, which the adapter isn't trained for. */
export function scoreChannel(windows: readonly ShadowWindow[], source: Source) {
  const share = (part: number, of: number) => (of > 0 ? roundTo(part / of, 2) : null);
  const cards = windows.filter((window) => fired(window[source]));
  const mine = cards.filter((window) => isMine(window[source])).length;
  const utterances = windows.flatMap((window) => window[source].utterances);
  const both = cards.filter(({ gemini }) => fired(gemini));
  const agreed = both.filter((window) => isMine(window[source]) === isMine(window.gemini)).length;
  return {
    detected: cards.length,
    mine,
    mineRate: share(mine, cards.length),
    zarnShare: share(utterances.filter(({ isZarn }) => isZarn).length, utterances.length),
    utterances: utterances.length,
    ...(source === 'gemini'
      ? {}
      : { affectsUserAgreeVsGemini: share(agreed, both.length), coDetected: both.length }),
  };
}

export function describeWindows(windows: readonly ShadowWindow[]) {
  const live = firedIndices(windows, 'gemini');
  const tuned = firedIndices(windows, 'lora');
  const labelOf = ({ index, lora }: ShadowWindow): string => {
    if (lora.failed) return 'FAILED';
    if (!fired(lora)) return live.has(index) && !tuned.has(index) ? 'MISS' : '';
    if (live.has(index)) return 'AGREE';
    return isNear(live, index) ? 'EXTRA(±1)' : 'EXTRA';
  };
  const cardOf = (arm: ArmResult) =>
    fired(arm)
      ? { topic: arm.detect?.topic, mat: arm.detect?.materiality, mine: isMine(arm) }
      : null;
  const zarnOf = ({ utterances }: ArmResult) =>
    `${utterances.filter(({ isZarn }) => isZarn).length}/${utterances.length}`;
  return windows.map((window) => ({
    tMs: window.tMs,
    gemini: cardOf(window.gemini),
    base: cardOf(window.base),
    lora: cardOf(window.lora),
    zarn: {
      gemini: zarnOf(window.gemini),
      base: zarnOf(window.base),
      lora: zarnOf(window.lora),
    },
    loraVsGemini: labelOf(window),
  }));
}

/**
 * Returns the usual distance between the starts of a recording's windows. Pauses make some distances
 * longer.
 */
export function stepOf(startsMs: readonly number[]): number | undefined {
  const sorted = startsMs.toSorted((a, b) => a - b);
  const steps = sorted
    .map((start, index) => start - (sorted[index - 1] ?? start))
    .filter((step) => step > 0);
  return percentile(steps, 0.5) || undefined;
}
