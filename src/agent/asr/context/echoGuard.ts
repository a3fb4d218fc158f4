import { comparableText } from '../comparableText.ts';
import type { AsrUtterance } from '../types.ts';

/** Shorter lines, such as "yeah", come again in real speech. */
const MIN_ECHO_CHARS = 12;

/**
 * The new lines without those that repeat an earlier one word for word: a model that reads its
 * context aloud must not find its own echo in the next one.
 */
export function dropEchoedUtterances(
  incoming: readonly AsrUtterance[],
  prior: readonly AsrUtterance[],
): AsrUtterance[] {
  const said = new Set(prior.map(({ text }) => comparableText(text)));
  return incoming.filter(({ text }) => {
    const words = comparableText(text);
    return words.length < MIN_ECHO_CHARS || !said.has(words);
  });
}
