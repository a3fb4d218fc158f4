/*
 * Measures what changes when a voice is compared by the far-end speech in a span (CLIPPED) instead
 * of the whole span (SHIPPED). One report adds up how much time the clipping removes, and the
 * other compares the resulting similarity scores. Both first reduce the records to distinct spans,
 * so that repeated runs of the same audio don't count as extra evidence. The fire counts are the
 * exception and use every record. Uncertainty is estimated by resampling whole windows, with the
 * draws supplied by the caller.
 */
import { meanOf, medianOf, sumOf } from '../../shared/figures.ts';
import { isSure, WIDTH } from './geometryReport.ts';
import { starOf } from './policyTables.ts';
import { percent, printHeading, signed } from './reportText.ts';
import { BUCKETS } from './scoredLines.ts';
import type { Geometry, GeometryRecord } from './spanGeometry.ts';
import { distinctSpans } from './spans.ts';
import { percentileInterval } from './windowBootstrap.ts';

/** Reports how much of each line's span is speech from the others. */
export function reportClip(recs: readonly GeometryRecord[]) {
  // Durations are summed over distinct spans, because adding up the repetitions would multiply the
  // same audio.
  const spans = distinctSpans(recs);
  const seconds = (of: (rec: GeometryRecord) => number) => sumOf(spans.map(of)) / 1000;
  const spanSec = seconds(({ spanMs }) => spanMs);
  const farSec = seconds(({ clipMs }) => clipMs);
  const nearSec = seconds(({ nearMs }) => nearMs);
  const silenceSec = seconds(({ silenceMs }) => silenceMs);
  // Counts spans whose far-end speech is under half their length, whatever fills the rest. A clip
  // of exactly half isn't counted.
  const silenceDominated = spans.filter(({ clipMs, spanMs }) => clipMs < spanMs / 2).length;
  const zeroFar = spans.filter(({ clipMs }) => clipMs === 0).length;
  const part = (value: number) =>
    `${value.toFixed(1)}s  (${(spanSec > 0 ? (100 * value) / spanSec : 0).toFixed(1)}%)`;
  // Taken from the full records, since the distinct spans no longer show how many repetitions
  // there were.
  const reps = new Set(recs.map(({ rep }) => rep)).size;
  printHeading(
    WIDTH,
    `WHAT THE CLIP REMOVED (${spans.length} DISTINCT spans; each appears in up to ${reps} temp-0 reps)`,
  );
  console.log(`  total shipped span time      : ${spanSec.toFixed(1)}s
    far-end speech (kept)      : ${part(farSec)}
    near-end / contested voice : ${part(nearSec)}
    SILENCE (removed)          : ${part(silenceSec)}
  spans <50% far-end speech    : ${silenceDominated}/${spans.length} (${percent(silenceDominated, spans.length)})
  spans with ZERO far speech   : ${zeroFar}
  median span ${medianOf(spans.map(({ spanMs }) => spanMs)).toFixed(0)}ms → median clip ${medianOf(spans.map(({ clipMs }) => clipMs)).toFixed(0)}ms`);
  const distinct = spans.length;
  return {
    distinctSpans: distinct,
    spanSec,
    farSec,
    nearSec,
    silenceSec,
    silenceDominated,
    zeroFar,
  };
}

/** Reports whether a voice is recognised better or worse by its speech alone. */
export function reportPriorEffect(
  recs: readonly GeometryRecord[],
  windows: readonly number[],
  resamples: readonly (readonly number[])[],
) {
  const spans = distinctSpans(recs);
  // A difference needs an opinion on both sides, so spans too short to embed in either geometry
  // drop out of every paired figure below.
  const paired = spans.filter(({ g }) => g.SHIPPED.priorEmbedded && g.CLIPPED.priorEmbedded);
  const cosines = (some: readonly GeometryRecord[], geometry: Geometry) =>
    some.map(({ g }) => g[geometry].priorCos);
  // Positive when clipping brings the voice closer to its best match.
  const gain = ({ g }: GeometryRecord) => g.CLIPPED.priorCos - g.SHIPPED.priorCos;
  const gains = paired.map(gain);
  const embedded = (geometry: Geometry) => spans.filter(({ g }) => g[geometry].priorEmbedded);
  const sure = (geometry: Geometry) => spans.filter(({ g }) => isSure(g[geometry])).length;

  printHeading(
    WIDTH,
    'THE EFFECT ON THE PRIOR (distinct spans; the pipeline question, independent of any policy)',
  );
  console.log(`  spans embedded under SHIPPED : ${embedded('SHIPPED').length}/${spans.length}
  spans embedded under CLIPPED : ${embedded('CLIPPED').length}/${spans.length}   (clip < 0.4s ⇒ no opinion)`);
  // NaN marks the absence of a mean in the returned figures, where 0 would read as no effect.
  const meanDcos = paired.length > 0 ? meanOf(gains) : Number.NaN;
  // Computed even without pairs, because the result is returned either way. Every resampled mean
  // is then 0.
  const interval = intervalOfMean(paired, gain, windows, resamples);
  if (paired.length === 0) {
    console.log('  no span has an opinion under both, so there is nothing to compare');
  } else {
    for (const geometry of ['SHIPPED', 'CLIPPED'] as const) {
      const values = cosines(paired, geometry);
      // Sorts a copy numerically. With 20 values, p10 is the item at index 2 and p90 the one at
      // index 18.
      const sorted = values.toSorted((one, other) => one - other);
      // Like the limits of the intervals, and unlike `percentile`, so that earlier reports compare.
      const [p10, p90] = [0.1, 0.9].map((share) =>
        sorted[Math.floor(share * sorted.length)]?.toFixed(3),
      );
      console.log(
        `  cos ${geometry}  n ${values.length}  p10 ${p10}  median ${medianOf(values).toFixed(3)}  p90 ${p90}  mean ${meanOf(values).toFixed(3)}`,
      );
    }
    // Spans with no change at all count neither as up nor as down, so the two needn't add up to
    // the number of pairs.
    const [up, down] = [gains.filter((value) => value > 0), gains.filter((value) => value < 0)];
    console.log(`  Δcos (clipped − shipped)  mean ${meanDcos.toFixed(4)}  median ${medianOf(gains).toFixed(4)}  up ${up.length} / down ${down.length}
  mean Δcos 95% CI over windows: [${interval.low.toFixed(4)}, ${interval.high.toFixed(4)}]${starOf(interval)}
  Δcos by shipped-span bucket:`);
    for (const { name, from, to } of BUCKETS) {
      // Buckets go by the whole span's length for both geometries, so the same spans are compared
      // on each side.
      const some = paired.filter(({ spanMs }) => spanMs >= from && spanMs < to);
      if (some.length === 0) continue;
      const [shipped, clipped] = (['SHIPPED', 'CLIPPED'] as const).map((geometry) =>
        medianOf(cosines(some, geometry)).toFixed(3),
      );
      // The two cosines are medians but the difference is a mean of the paired gains, so it
      // needn't equal one minus the other.
      console.log(
        `    ${name.padEnd(6)} n ${some.length}  shipped ${shipped}  clipped ${clipped}  Δ ${signed(meanOf(some.map(gain)), 4)}`,
      );
    }
  }
  // The gate is counted over all distinct spans, not just the paired ones, so a span that loses
  // its opinion through clipping shows up as a loss here.
  const [gateShipped, gateClipped] = [sure('SHIPPED'), sure('CLIPPED')];
  // Counts lines of every repetition, so a span that fires in three of them adds three here but
  // only one to the gate counts.
  const fires = firesOf(recs);
  const isOther = ({ g }: GeometryRecord) => g.SHIPPED.priorTop !== g.CLIPPED.priorTop;
  const bothSure = paired.filter(({ g }) => isSure(g.SHIPPED) && isSure(g.CLIPPED));
  console.log(`  spans clearing the cos>=0.45 gate: SHIPPED ${gateShipped} → CLIPPED ${gateClipped}
  FIRE SET: shipped ${fires.fireShipped} → clipped ${fires.fireClipped}; shared ${fires.fireShared}; shipped-only ${fires.fireShipped - fires.fireShared}; clipped-only ${fires.fireClipped - fires.fireShared}
  top-1 identity changed on ${paired.filter(isOther).length} of ${paired.length} paired spans  ·  among spans clearing the gate under BOTH: ${bothSure.filter(isOther).length} of ${bothSure.length}`);
  return {
    pairedSpans: paired.length,
    meanDcos,
    dcosCI: [interval.low, interval.high],
    gateShipped,
    gateClipped,
    ...fires,
  };
}

/**
 * Estimates the interval of a mean by redrawing windows rather than spans, which keeps spans of
 * the same window together. Each resample is a list of positions in windows, so the windows must
 * be distinct and in the order used for drawing.
 */
function intervalOfMean(
  spans: readonly GeometryRecord[],
  valueOf: (rec: GeometryRecord) => number,
  windows: readonly number[],
  resamples: readonly (readonly number[])[],
) {
  // Windows without a span keep a zero entry. Dropping them would shift the positions that the
  // resamples refer to.
  const sums = new Map(windows.map((k) => [k, { sum: 0, count: 0 }]));
  for (const span of spans) {
    const window = sums.get(span.k);
    if (!window) continue;
    window.sum += valueOf(span);
    window.count += 1;
  }
  const all = [...sums.values()];
  return percentileInterval(
    resamples.map((positions) => {
      // A window drawn twice contributes twice. If one window has sum 0.2 over 2 spans and another
      // 0.3 over 1, drawing the first twice and the second once gives 0.7 / 5 = 0.14. The divisor
      // is at least 1, so a draw of empty windows yields 0 instead of NaN.
      const drawn = positions.flatMap((at) => all[at] ?? []);
      return (
        sumOf(drawn.map(({ sum }) => sum)) / Math.max(1, sumOf(drawn.map(({ count }) => count)))
      );
    }),
  );
}

/**
 * Identifies a line by window, repetition and start, so that the fires of both geometries can be
 * intersected. The separators keep numbers such as 1 and 12 apart from 11 and 2.
 */
function firesOf(recs: readonly GeometryRecord[]) {
  const fires = (geometry: Geometry) =>
    new Set(recs.filter(({ g }) => g[geometry].fired).map(({ k, rep, a }) => `${k}|${rep}|${a}`));
  const [shipped, clipped] = [fires('SHIPPED'), fires('CLIPPED')];
  return {
    fireShipped: shipped.size,
    fireClipped: clipped.size,
    fireShared: [...shipped].filter((key) => clipped.has(key)).length,
  };
}
