import { isPlaceholderName } from '../../../data/memory/speakerLabels.ts';
import type { AsrUtterance } from '../types.ts';

const MAX_CHARS = 3000;

/**
 * Returns as many of the latest lines as fit, each complete, for the next window's prompt. Empty if not
 * even one fits.
 */
export function renderPriorTranscriptTail(
  utterances: readonly Pick<AsrUtterance, 'speaker' | 'text'>[],
  { maxChars = MAX_CHARS }: { maxChars?: number } = {},
): string {
  const lines = utterances
    .filter(({ text }) => text.trim() !== '')
    .map(
      ({ speaker, text }) =>
        `${isPlaceholderName(speaker) ? 'Other' : speaker.trim()}: ${text.trim()}`,
    );
  let first = lines.length;
  // Every line except the last ends with a line break.
  let room = maxChars + 1;
  while (first > 0) {
    room -= (lines[first - 1] ?? '').length + 1;
    if (room < 0) break;
    first -= 1;
  }
  return lines.slice(first).join('\n');
}
