import type { SurfacedRef } from '../../data/prompts/surfacedRefs.ts';
import type { SurfacingTopic } from './surfacingTopic.ts';

/**
 * Returns what a verdict contains besides a question that has been answered. A window goes back several
 * minutes and models are instructed not to miss a question, so each window would otherwise produce the
 * same card again.
 */
export function withoutAnswered(
  verdict: SurfacingTopic,
  transcriptWindow: string,
  surfaced: readonly SurfacedRef[],
): SurfacingTopic | undefined {
  const { directedQuestion = '', ...topic } = verdict;
  const asked = wordsOf(directedQuestion);
  const answered = surfaced
    .filter(({ isQuestion }) => isQuestion)
    .map(({ title }) => wordsOf(title))
    .filter((question) => isSameQuestion(question, asked));
  if (asked === '' || answered.length === 0) return verdict;

  // People who answer a question may repeat it.
  const lines = transcriptWindow.split('\n').filter((line) => !ENGINEERS.test(line));
  const spokenLines = lines.map(wordsOf);
  // The same words can be a new question: "What do you think?"
  const shortest = [asked, ...answered].reduce((a, b) => (b.length < a.length ? b : a));
  const timesAsked = ` ${spokenLines.join(' ')} `.split(` ${shortest} `).length - 1;
  if (timesAsked > answered.length) return verdict;

  const trigger = wordsOf(verdict.triggerPhrase ?? '');
  const isOfQuestion = [asked, trigger, ...spokenLines].some(
    (text) => text.includes(shortest) && text.includes(trigger),
  );
  return isOfQuestion ? undefined : topic;
}

const ENGINEERS = /^[^:]*\(engineer\):/;

const wordsOf = (text: string): string =>
  text
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

/** One of the two may include the sentence before it. */
function isSameQuestion(one: string, other: string): boolean {
  const [short, long] = one.length < other.length ? [one, other] : [other, one];
  return long === short || (short.length > 20 && long.endsWith(short));
}
