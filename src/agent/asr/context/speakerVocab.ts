import { isPlaceholderName } from '../../../data/memory/speakerLabels.ts';
import { isPersonName } from '../roster/personName.ts';
import type { AsrUtterance } from '../types.ts';
import { withNewTexts } from '../uniqueTexts.ts';

/** The speaker names that the model itself has established in a meeting. */
export interface SpeakerVocab {
  /** In the order and spelling in which they were accepted. */
  readonly names: readonly string[];
  /** How many windows contained each name, keyed by its lower-case form. */
  readonly windowsSeen: ReadonlyMap<string, number>;
}

export const EMPTY_SPEAKER_VOCAB: SpeakerVocab = { names: [], windowsSeen: new Map() };

const MAX_NAMES = 12;

/** A name that only one window heard may be made up, and offering it again would reinforce it. */
const DEFAULT_MIN_PROMOTION_WINDOWS = 2;

/** Returns the vocabulary after one more window. */
export function accumulateSpeakerVocab(
  vocab: SpeakerVocab,
  windowUtterances: readonly Pick<AsrUtterance, 'speaker'>[],
  options: { max?: number; minWindows?: number } = {},
): SpeakerVocab {
  const { max = MAX_NAMES, minWindows = DEFAULT_MIN_PROMOTION_WINDOWS } = options;
  const names = [...vocab.names];
  const windowsSeen = new Map(vocab.windowsSeen);
  const admitted = new Set(names.map((name) => name.toLowerCase()));
  for (const [key, name] of namesIn(windowUtterances)) {
    const windows = (windowsSeen.get(key) ?? 0) + 1;
    windowsSeen.set(key, windows);
    if (admitted.has(key) || windows < minWindows) continue;
    if (names.length >= max) break;
    names.push(name);
  }
  return { names: names.slice(0, max), windowsSeen };
}

/** Returns the known names plus those in the utterances, for callers that don't count windows. */
export function accumulateSpeakerNames(
  existing: readonly string[],
  utterances: readonly Pick<AsrUtterance, 'speaker'>[],
  max = MAX_NAMES,
): string[] {
  return withNewTexts(existing, [...namesIn(utterances).values()]).slice(0, max);
}

/**
 * Returns each speaker label that is a person's name, keyed by its lower-case form, in the first
 * spelling found.
 */
function namesIn(utterances: readonly Pick<AsrUtterance, 'speaker'>[]): Map<string, string> {
  const names = new Map<string, string>();
  for (const { speaker } of utterances) {
    const name = speaker.trim();
    const key = name.toLowerCase();
    if (isPersonName(name) && !isPlaceholderName(name) && !names.has(key)) names.set(key, name);
  }
  return names;
}
