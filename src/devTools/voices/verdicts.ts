import { isHedgeableName } from '../../agent/asr/perception/nameHedge.ts';
import type { AsrUtterance } from '../../agent/asr/types.ts';
import type { NameResolver } from './names.ts';

/** The verdict on a name, once it is known who spoke. */
export type Verdict = 'correct' | 'wrong' | 'hedge' | 'unscorable' | 'blank' | 'self' | 'rejected';

export type Outcome = 'correct' | 'wrong' | 'hedged';

/** Compares a label with the person who spoke. */
export type Judge = (speaker: string, gold: string) => Verdict;

/**
 * Judges like the reference scorer. To it, two names that it doesn't know are the same, and its figures
 * rest on that.
 */
export function judgeBy(canon: NameResolver): Judge {
  return (speaker, gold) => (canon(speaker) === canon(gold) ? 'correct' : 'wrong');
}

export function verdictOf(
  utterance: AsrUtterance,
  selfName: string,
  gold: string | undefined,
  judge: Judge,
): Verdict {
  const speaker = utterance.speaker.trim();
  if (utterance.speakerRejected) return 'rejected';
  if (isSelfLabelled(utterance, selfName)) return 'self';
  if (speaker === '') return 'blank';
  if (gold === undefined) return 'unscorable';
  return isPlaceholder(speaker) ? 'hedge' : judge(speaker, gold);
}

export function isSelfLabelled({ isZarn, speaker }: AsrUtterance, selfName: string): boolean {
  return isZarn || speaker.trim().toLowerCase() === selfName.toLowerCase();
}

/**
 * Returns whether a label is what the speech model calls somebody whom it can't name, such as
 * "Other-1".
 */
export function isPlaceholder(label: string): boolean {
  return label.trim() !== '' && !isHedgeableName(label);
}

export function outcomeOf(verdict: Verdict): Outcome {
  return verdict === 'correct' || verdict === 'wrong' ? verdict : 'hedged';
}

/** Returns whether a line counts, by the verdict on the model's name for the speaker. */
export function isScorable(emitted: Verdict): boolean {
  return emitted === 'hedge' || outcomeOf(emitted) !== 'hedged';
}
