import { comparableText } from '../comparableText.ts';
import type { AsrUtterance } from '../types.ts';

/** Shorter lines, such as "yeah", do get repeated in real speech. */
const MIN_ECHO_CHARS = 12;

/**
 * Returns the new lines without those that repeat an earlier one word for word. A model sometimes reads
 * its context aloud, and must not find that echo in its next context.
 */
export function dropEchoedUtterances(
  incoming: readonly AsrUtterance[],
  prior: readonly AsrUtterance[],
): AsrUtterance[] {
  const earlierTexts = new Set(prior.map(({ text }) => comparableText(text)));
  return incoming.filter(({ text }) => {
    const words = comparableText(text);
    return words.length < MIN_ECHO_CHARS || !earlierTexts.has(words);
  });
}
