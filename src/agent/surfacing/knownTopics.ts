import type { SurfacedRef } from '../../data/prompts/surfacedRefs.ts';
import { comparableText } from '../asr/comparableText.ts';
import type { SurfacingTopic } from './surfacingTopic.ts';

/**
 * Returns what is new in a verdict. A window goes back several minutes and models are instructed not to
 * miss a question, so each window would otherwise produce the same card again.
 */
export function newTopicIn(
  verdict: SurfacingTopic,
  transcriptWindow: string,
  known: readonly SurfacedRef[],
): SurfacingTopic | undefined {
  const { directedQuestion, ...topic } = verdict;
  const asked = wordsOf(directedQuestion);
  const answered = known.filter((one) => isSameQuestion(wordsOf(one.directedQuestion), asked));
  // People who answer a question may repeat it.
  const lines = transcriptWindow.split('\n').filter((line) => !ENGINEERS.test(line));
  const spokenLines = lines.map(wordsOf);
  // One of them may include the sentence before it.
  const question = [asked, ...answered.map((one) => wordsOf(one.directedQuestion))].reduce((a, b) =>
    b.length < a.length ? b : a,
  );
  // The same words can be a new question: "What do you think?"
  const timesAsked = ` ${spokenLines.join(' ')} `.split(` ${question} `).length - 1;
  if (asked !== '' && (answered.length === 0 || timesAsked > answered.length)) return verdict;

  const trigger = wordsOf(topic.triggerPhrase);
  const isWithQuestion = spokenLines.some(
    (line) => line.includes(question) && line.includes(trigger),
  );
  const isKnown = known.some(
    (one) =>
      isSameSubject(topic.topic, one) &&
      (wordsOf(one.triggerPhrase) === trigger || (answered.includes(one) && isWithQuestion)),
  );
  return isKnown || (asked !== '' && asked.includes(trigger)) ? undefined : topic;
}

const ENGINEERS = /^[^:]*\(engineer\):/;

const wordsOf = (text = ''): string => comparableText(text);

/** One of the two may include the sentence before it. */
function isSameQuestion(one: string, other: string): boolean {
  const [short, long] = one.length < other.length ? [one, other] : [other, one];
  return short !== '' && (long === short || (short.length > 20 && long.endsWith(short)));
}

/**
 * Models name the same subject differently, but one of its words usually stays. The card of a question
 * only answers that, even if the model found another subject with it.
 */
function isSameSubject(
  topic: string,
  { cardId, title, topic: found, directedQuestion }: SurfacedRef,
): boolean {
  if (found === undefined) return false;
  const isAnswer = cardId !== undefined && directedQuestion !== undefined;
  const words = wordsOf([title, directedQuestion, isAnswer ? '' : found].join(' ')).split(' ');
  const isTelling = (word: string): boolean => word.length > 3 && words.includes(word);
  return (
    (!isAnswer && wordsOf(topic) === wordsOf(found)) || wordsOf(topic).split(' ').some(isTelling)
  );
}
