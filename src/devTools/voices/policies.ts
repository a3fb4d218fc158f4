import { hedgeAgainstVoicePrior } from '../../agent/asr/perception/nameHedge.ts';
import type { AsrUtterance, VoiceIdentity } from '../../agent/asr/types.ts';
import type { ModelRow } from './modelRows.ts';
import type { Span } from './spans.ts';
import { isSelfLabelled, type Judge, type Verdict, verdictOf } from './verdicts.ts';

/**
 * What a known voice may do to a name that it contradicts: nothing, withhold it, or replace it. The
 * last policy also replaces names, but not on the engineer's lines.
 */
export const POLICIES = ['BASELINE', 'HEDGE', 'RENAME', 'RENAME_SG'] as const;
export type Policy = (typeof POLICIES)[number];

export type ByPolicy<Value> = Readonly<Record<Policy, Value>>;

export interface Replay {
  opinionOf(span: Span): VoiceIdentity | null;
  /** Returns who really spoke. */
  goldOf(span: Span): string | undefined;
  readonly judge: Judge;
  readonly roster?: readonly string[] | undefined;
}

/** An utterance under each policy. */
export interface ReplayedLine {
  readonly row: ModelRow;
  readonly span: Span;
  /** The model's label for the speaker, trimmed. */
  readonly claim: string;
  readonly utterance: AsrUtterance;
  readonly isSelfLabelled: boolean;
  readonly opinion: VoiceIdentity | null;
  /** Whether the known voice contradicts the label. */
  readonly fired: boolean;
  readonly gold: string | undefined;
  readonly verdict: ByPolicy<Verdict>;
}

export function replayRow(row: ModelRow, replay: Replay): ReplayedLine[] {
  const { selfName, utterances, spans } = row;
  const opinions = spans.map((span) => replay.opinionOf(span));
  const hedged = hedgeAgainstVoicePrior(utterances, opinions, selfName, replay.roster);
  return utterances.map((utterance, index) => {
    const span = spans[index] ?? { a: 0, b: 0 };
    const opinion = opinions[index] ?? null;
    const held = hedged[index] ?? utterance;
    const fired = isFired(utterance, held);
    const renamed = fired && opinion ? { ...utterance, speaker: opinion.name } : utterance;
    const isSelf = isSelfLabelled(utterance, selfName);
    const gold = replay.goldOf(span);
    const verdict = (named: AsrUtterance) => verdictOf(named, selfName, gold, replay.judge);
    return {
      row,
      span,
      claim: utterance.speaker.trim(),
      utterance,
      isSelfLabelled: isSelf,
      opinion,
      fired,
      gold,
      verdict: {
        BASELINE: verdict(utterance),
        HEDGE: verdict(held),
        RENAME: verdict(renamed),
        RENAME_SG: verdict(isSelf ? utterance : renamed),
      },
    };
  });
}

function isFired(emitted: AsrUtterance, held: AsrUtterance): boolean {
  return held.speaker.trim() === '' && Boolean(held.speakerRejected) && !emitted.speakerRejected;
}
