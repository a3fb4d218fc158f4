const LETTER = /^[A-Z]?$/;
const PLACEHOLDER = /^(?:speaker(?:\s*\d+)?|other-\d+)$/i;
/** Further names that nobody has, such as "Other 2" or "Speaker A". */
const UNNAMED = /^(?:unknown|unnamed|(?:speaker|other)(?:[\s_-]*\d*|[\s_-]+[a-z]))$/i;

/**
 * Returns whether this is a transcription's label for a voice that it can't name. Any other label is a
 * person's name.
 */
export function isAnonymousLabel(label: string): boolean {
  const trimmed = label.trim();
  return LETTER.test(trimmed) || PLACEHOLDER.test(trimmed);
}

/**
 * Returns whether a label isn't anybody's name, such as "B", "Speaker" or an empty one. Transcriptions
 * start again with "A" or "Other-1" in each window, so outside of it such a label says nothing: it must
 * not be shown, or two people would look like one.
 */
export function isPlaceholderName(label: string): boolean {
  return isAnonymousLabel(label) || UNNAMED.test(label.trim());
}

/** Returns what transcripts call the speaker with this label. */
export function speakerName(label: string | null | undefined): string {
  const name = label?.trim() ?? '';
  return isPlaceholderName(name) ? 'Unknown' : name;
}

/** Returns the labels to find names for. A voice without a label can't be asked about. */
export function distinctAnonymousLabels(
  utterances: readonly { readonly speaker: string }[],
): string[] {
  const labels = utterances.map(({ speaker }) => speaker.trim());
  return [...new Set(labels)].filter((label) => label !== '' && isAnonymousLabel(label));
}
