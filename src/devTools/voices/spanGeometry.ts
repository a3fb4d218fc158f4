/*
 * Replays the model's rows under three geometries and records how each line scores under each of
 * them. A geometry chooses separately which audio the voice opinion comes from and which part of
 * the span is compared with the reference, so SPLIT combines the opinions of SHIPPED with the
 * scored part of CLIPPED. Clips and clipped opinions are computed once per span within a call,
 * while the counts of opinions build up as a side effect of each replay. The records can then be
 * flattened to one geometry for scoring, and the rosters by window have the form that the replay
 * takes.
 */
import { MIN_PRIOR_SPAN_SECONDS } from '../../agent/asr/perception/nameHedge.ts';
import { accumulateTileNames } from '../../agent/asr/roster/tileNames.ts';
import type { VoiceIdentity } from '../../agent/asr/types.ts';
import { roundTo } from '../../shared/figures.ts';
import { cutText } from '../../shared/text.ts';
import { wholeSpan } from './goldJoin.ts';
import { mapInPieces } from './mapInPieces.ts';
import type { ModelRow } from './modelRows.ts';
import { replayRow } from './policies.ts';
import type { ReferenceReplay } from './referenceReplay.ts';
import { type LineScore, scoreLine, type ScoredLine } from './scoredLines.ts';
import { oncePerSpan, type Span } from './spans.ts';
import { clippedPcm, clipToFarSpeech } from './speechClip.ts';
import { judgeBy } from './verdicts.ts';
import { identifyVoice, isConfident } from './voiceOpinions.ts';

/**
 * Which part of a line's span is heard, and which part is scored: all of it, only the others' speech in
 * it, or all of it for hearing and only the speech for scoring.
 */
export const GEOMS = ['SHIPPED', 'CLIPPED', 'SPLIT'] as const;
export type Geometry = (typeof GEOMS)[number];

export const EMBED_OF = { SHIPPED: 'SHIPPED', CLIPPED: 'CLIPPED', SPLIT: 'SHIPPED' } as const;
export const SCORE_OF = { SHIPPED: 'SHIPPED', CLIPPED: 'CLIPPED', SPLIT: 'CLIPPED' } as const;

const TEXT_CHARS = 120;

export interface GeometryScore extends LineScore {
  readonly durMs: number;
  /** The person whose voice is most similar, however little. */
  readonly priorTop: string;
  /**
   * The similarity to four decimals, or NaN without an opinion, so an equality test can't find the
   * missing values.
   */
  readonly priorCos: number;
  /**
   * True for an unsure opinion too, as it only tells whether there was one.
   */
  readonly priorEmbedded: boolean;
}

export interface GeometryRecord extends Span {
  readonly k: number;
  readonly rep: number;
  readonly spanMs: number;
  readonly clipMs: number;
  readonly voicedMs: number;
  /**
   * Voiced time outside the clip. It includes frames in which neither channel is clearly louder:
   * levels of 300 for the others and 201 for the near side count here, since 300 is less than 1.5
   * times 201.
   */
  readonly nearMs: number;
  /**
   * Whatever isn't voiced, including a remainder too short for a frame. A span of 1250 ms with 12
   * voiced frames has 50 ms of it.
   */
  readonly silenceMs: number;
  readonly claim: string;
  readonly isSelfLabelled: boolean;
  readonly text: string;
  readonly g: Readonly<Record<Geometry, GeometryScore>>;
}

/** For how many utterances a known voice was sure, was unsure, or had nothing to go by. */
export type PriorCounts = Record<'fired' | 'silent' | 'none', number>;

interface GeometryReplay {
  readonly recs: readonly GeometryRecord[];
  readonly prior: Readonly<Record<Geometry, PriorCounts>>;
}

export async function replayGeometries(
  reference: ReferenceReplay,
  rosterOf: ReadonlyMap<number, readonly string[]>,
): Promise<GeometryReplay> {
  const { recording, rows, embedder, store, canon, goldOf } = reference;
  const { audio, far } = recording;
  // The cache knows a span only by its two ends, so it must not outlive this recording and far
  // channel.
  const clipOf = oncePerSpan(({ a, b }) => clipToFarSpeech(audio, a, b, far));
  // Two entries are enough, because EMBED_OF sends SPLIT to SHIPPED.
  const hear: Record<'SHIPPED' | 'CLIPPED', (span: Span) => VoiceIdentity | null> = {
    SHIPPED: reference.opinionOf,
    CLIPPED: oncePerSpan((span) => {
      const clip = clipOf(span);
      // The length of the clip decides here, not that of the span: a long span with little speech
      // by the others gets no opinion and is counted under none.
      if (clip.ms / 1000 < MIN_PRIOR_SPAN_SECONDS) return null;
      return identifyVoice(store, embedder.embed(clippedPcm(audio, clip, far), audio.sampleRate));
    }),
  };
  const scoredPart = {
    SHIPPED: wholeSpan,
    CLIPPED(span: Span) {
      const { intervals, ms } = clipOf(span);
      return { intervals, durationMs: ms };
    },
  };
  const none = (): PriorCounts => ({ fired: 0, silent: 0, none: 0 });
  const prior = { SHIPPED: none(), CLIPPED: none(), SPLIT: none() };
  const judge = judgeBy(canon);

  function replay(row: ModelRow, geometry: Geometry) {
    const partOf = scoredPart[SCORE_OF[geometry]];
    const lines = replayRow(row, {
      opinionOf: hear[EMBED_OF[geometry]],
      // The reference speaker is looked up in the scored part only, so the same line can have
      // another gold name, or none, once it is clipped.
      goldOf: (span) => goldOf(partOf(span)),
      judge,
      roster: rosterOf.get(row.k),
    });
    return lines.map((line) => {
      const { opinion, span } = line;
      // Each call adds to the shared counts, so a row must be replayed exactly once per geometry.
      // Lines that are dropped later have been counted as well.
      prior[geometry][opinion ? (isConfident(opinion) ? 'fired' : 'silent') : 'none'] += 1;
      const score: GeometryScore = {
        durMs: partOf(span).durationMs,
        ...scoreLine(line),
        priorTop: opinion?.name ?? '',
        priorCos: opinion ? roundTo(opinion.cos, 4) : Number.NaN,
        priorEmbedded: opinion !== null,
      };
      return { line, score };
    });
  }

  const recs = await mapInPieces(rows, 'rows', (row) => {
    const [clipped, split] = [replay(row, 'CLIPPED'), replay(row, 'SPLIT')];
    return replay(row, 'SHIPPED').flatMap(({ line, score }, index): GeometryRecord[] => {
      // Lines are paired by their position, which needs replayRow to return the same lines in the
      // same order under every geometry. A line without a partner is left out.
      const [inClip, inSplit] = [clipped[index], split[index]];
      if (!inClip || !inSplit) return [];
      const { span, claim, isSelfLabelled, utterance } = line;
      const { ms, voicedMs } = clipOf(span);
      const spanMs = span.b - span.a;
      return [
        {
          k: row.k,
          rep: row.rep,
          ...span,
          spanMs,
          clipMs: ms,
          voicedMs,
          nearMs: voicedMs - ms,
          silenceMs: spanMs - voicedMs,
          claim,
          isSelfLabelled,
          text: cutText(utterance.text, TEXT_CHARS),
          g: { SHIPPED: score, CLIPPED: inClip.score, SPLIT: inSplit.score },
        },
      ];
    });
  });
  return { recs, prior };
}

/** Returns the lines as scored under one geometry. */
export function linesUnder(recs: readonly GeometryRecord[], geometry: Geometry): ScoredLine[] {
  return recs.map(({ k, claim, isSelfLabelled, g }) => ({
    k,
    claim,
    isSelfLabelled,
    ...g[geometry],
  }));
}

/**
 * Returns for each window the names that had been read off the video tiles by then, including its own.
 */
export function rostersByWindow(rows: readonly ModelRow[]): Map<number, readonly string[]> {
  const rosters = new Map<number, readonly string[]>();
  let roster: readonly string[] = [];
  // The sort is stable, so the rows of a window keep their order.
  for (const { k, tileNames } of rows.toSorted((one, other) => one.k - other.k)) {
    roster = accumulateTileNames(roster, tileNames);
    // Later rows of a window overwrite its entry, so all its repetitions share the roster that
    // includes the tiles of the last one.
    rosters.set(k, roster);
  }
  return rosters;
}
