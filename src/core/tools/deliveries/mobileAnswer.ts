import { textField } from '../../../shared/input.ts';

/** The answer to a question that was asked on the phone. */
export interface MobileAnswer {
  /** Read aloud: no markdown. */
  readonly spokenAnswer: string;
  /** Its fuller written twin, kept in the history. */
  readonly answerMarkdown: string;
  /** How current the answer is; may be empty. */
  readonly freshnessNote: string;
}

/** The answer in a model's arguments; null when there is nothing to say or nothing to read. */
export function normalizeMobileAnswer(input: unknown): MobileAnswer | null {
  const text = (name: keyof MobileAnswer) => textField(input, name)?.trim() ?? '';
  const answer = {
    spokenAnswer: text('spokenAnswer'),
    answerMarkdown: text('answerMarkdown'),
    freshnessNote: text('freshnessNote'),
  };
  return answer.spokenAnswer && answer.answerMarkdown ? answer : null;
}
