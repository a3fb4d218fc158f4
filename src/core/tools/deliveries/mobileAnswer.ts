import { textField } from '../../../shared/input.ts';

/** The answer to a question that was asked on the phone. */
export interface MobileAnswer {
  /** Read aloud, so it contains no Markdown. */
  readonly spokenAnswer: string;
  /** The longer written version, stored in the history. */
  readonly answerMarkdown: string;
  /** How current the answer is. May be empty. */
  readonly freshnessNote: string;
}

/**
 * Reads the answer from a model's arguments. Returns null if there is nothing to say or nothing to
 * read.
 */
export function normalizeMobileAnswer(input: unknown): MobileAnswer | null {
  const text = (name: keyof MobileAnswer) => textField(input, name)?.trim() ?? '';
  const answer = {
    spokenAnswer: text('spokenAnswer'),
    answerMarkdown: text('answerMarkdown'),
    freshnessNote: text('freshnessNote'),
  };
  return answer.spokenAnswer && answer.answerMarkdown ? answer : null;
}
