import type { AsrUtterance } from '../types.ts';

const LETTER = /^[A-Z]?$/;
const PLACEHOLDER = /^(?:speaker(?:\s*\d+)?|other-\d+)$/i;

/**
 * Returns whether this is a transcription's label for a voice that it can't name. Any other label is a
 * person's name.
 */
export function isAnonymousLabel(label: string): boolean {
  const trimmed = label.trim();
  return LETTER.test(trimmed) || PLACEHOLDER.test(trimmed);
}

/** Returns whether a label looks like a name but isn't anybody's, such as "Speaker" or "Unknown". */
export function isPlaceholderName(label: string): boolean {
  return isAnonymousLabel(label) || /^(?:other|unknown|unnamed)$/i.test(label.trim());
}

/** Returns the labels to find names for. A voice without a label can't be asked about. */
export function distinctAnonymousLabels(
  utterances: readonly Pick<AsrUtterance, 'speaker'>[],
): string[] {
  const labels = utterances.map(({ speaker }) => speaker.trim());
  return [...new Set(labels)].filter((label) => label !== '' && isAnonymousLabel(label));
}
