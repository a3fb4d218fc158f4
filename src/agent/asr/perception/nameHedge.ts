import { namesMatch } from '../roster/namesMatch.ts';
import { namesMatchOnRoster } from '../roster/rosterNames.ts';
import type { AsrUtterance, VoiceIdentity } from '../types.ts';

/** A known voice counts as a match from this cosine similarity. */
export const VOICEPRINT_ACCEPT_COS = 0.45;

/** The shortest span of audio from which a voice can be recognised. */
export const MIN_PRIOR_SPAN_SECONDS = 0.4;

/** What the speech model calls a speaker it can't name. */
const OTHER_PLACEHOLDER = /^other[- ]?\d*$/i;

/** Returns whether a known voice may overrule this label at all. */
export function isHedgeableName(label: string, selfName = ''): boolean {
  const name = label.trim();
  return name !== '' && !OTHER_PLACEHOLDER.test(name) && !namesMatch(name, selfName);
}

/**
 * Withholds each name that a known voice contradicts. The line never gets the voice's name instead:
 * leaving it blank is right more often than a second guess.
 */
export function hedgeAgainstVoicePrior(
  utterances: readonly AsrUtterance[],
  priors: readonly (VoiceIdentity | null)[],
  selfName?: string,
  roster?: readonly string[],
): AsrUtterance[] {
  return utterances.map((utterance, index) => {
    const prior = priors[index];
    // The far end's audio says nothing about who spoke into the engineer's microphone.
    if (!prior || utterance.isZarn || utterance.speakerRejected) return utterance;
    const claim = utterance.speaker.trim();
    if (prior.cos < VOICEPRINT_ACCEPT_COS || !isHedgeableName(claim, selfName)) return utterance;
    return namesMatchOnRoster(prior.name, claim, roster) ? utterance : withholdName(utterance);
  });
}

/**
 * Returns the line without its name. The claim is kept next to it, unlike on a line that never had a
 * name.
 */
export function withholdName(utterance: AsrUtterance): AsrUtterance {
  return { ...utterance, speaker: '', speakerRejected: utterance.speaker.trim() };
}
