import type { AsrUtterance } from '../types.ts';

const MAX_CHARS = 3000;

/** The last lines that fit, whole, as the next window's prompt shows them; empty when none does. */
export function renderPriorTranscriptTail(
  utterances: readonly Pick<AsrUtterance, 'speaker' | 'text'>[],
  { maxChars = MAX_CHARS }: { maxChars?: number } = {},
): string {
  const lines = utterances
    .filter(({ text }) => text.trim() !== '')
    .map(({ speaker, text }) => `${speaker.trim() || 'Other'}: ${text.trim()}`);
  let first = lines.length;
  // Each line but the last one ends in a line break.
  let room = maxChars + 1;
  while (first > 0) {
    room -= (lines[first - 1] ?? '').length + 1;
    if (room < 0) break;
    first -= 1;
  }
  return lines.slice(first).join('\n');
}
