import { namesMatch } from '../roster/namesMatch.ts';
import { namesMatchOnRoster } from '../roster/rosterNames.ts';
import type { AsrUtterance, VoiceIdentity } from '../types.ts';

/** A known voice counts from this cosine on. */
export const VOICEPRINT_ACCEPT_COS = 0.45;

/** The shortest span of audio that a voice can be told by. */
export const MIN_PRIOR_SPAN_SECONDS = 0.4;

/** What the speech model calls a speaker whom it can't name. */
const OTHER_PLACEHOLDER = /^other[- ]?\d*$/i;

/** Whether a known voice may speak against this label at all. */
export function isHedgeableName(label: string, selfName = ''): boolean {
  const name = label.trim();
  return name !== '' && !OTHER_PLACEHOLDER.test(name) && !namesMatch(name, selfName);
}

/**
 * Withholds each name that a known voice contradicts. A line never gets the voice's name instead:
 * a blank is right more often than a second guess.
 */
export function hedgeAgainstVoicePrior(
  utterances: readonly AsrUtterance[],
  priors: readonly (VoiceIdentity | null)[],
  selfName?: string,
  roster?: readonly string[],
): AsrUtterance[] {
  return utterances.map((utterance, index) => {
    const prior = priors[index];
    // The far end's audio says nothing about who spoke at the engineer's microphone.
    if (!prior || utterance.isZarn || utterance.speakerRejected) return utterance;
    const claim = utterance.speaker.trim();
    if (prior.cos < VOICEPRINT_ACCEPT_COS || !isHedgeableName(claim, selfName)) return utterance;
    return namesMatchOnRoster(prior.name, claim, roster) ? utterance : withholdName(utterance);
  });
}

/** The line without its name. The claim stays beside it, unlike on a line that never had one. */
export function withholdName(utterance: AsrUtterance): AsrUtterance {
  return { ...utterance, speaker: '', speakerRejected: utterance.speaker.trim() };
}
