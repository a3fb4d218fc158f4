import type { AsrUtterance } from '../types.ts';

const LETTER = /^[A-Z]?$/;
const PLACEHOLDER = /^(?:speaker(?:\s*\d+)?|other-\d+)$/i;

/** What a transcription calls a voice that it can't name; every other label is somebody's name. */
export function isAnonymousLabel(label: string): boolean {
  const trimmed = label.trim();
  return LETTER.test(trimmed) || PLACEHOLDER.test(trimmed);
}

/** A label that has a name's shape can still be nobody's: "Speaker", "Unknown". */
export function isNobodysName(label: string): boolean {
  return isAnonymousLabel(label) || /^(?:other|unknown|unnamed)$/i.test(label.trim());
}

/** The labels to find names for; a voice without any label can't be asked about. */
export function distinctAnonymousLabels(
  utterances: readonly Pick<AsrUtterance, 'speaker'>[],
): string[] {
  const labels = utterances.map(({ speaker }) => speaker.trim());
  return [...new Set(labels)].filter((label) => label !== '' && isAnonymousLabel(label));
}
