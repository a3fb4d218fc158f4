import { cutText } from '../../../shared/text.ts';

/** How much of a question is compared with others. Comparing longer ones takes far too long. */
export const QUESTION_MAX_CHARS = 1000;

/** Returns a Markdown text as one line, without heading marks and bold markers. */
export function oneLine(text: string): string {
  return text
    .replaceAll(/^#{1,6}\s+/gm, '')
    .replaceAll(/\*\*([^*]+)\*\*/g, '$1')
    .replaceAll(/\s+/g, ' ')
    .trim();
}

/** Returns the beginning of a text, with at most `max` characters including the ellipsis. */
export function gist(text: string, max: number): string {
  const line = oneLine(text);
  return line.length <= max ? line : `${cutText(line, max - 1).trimEnd()}…`;
}

/** Two wordings of a question count as the same if this form is equal. */
export function normalForm(question: string): string {
  return question
    .trim()
    .toLowerCase()
    .replace(/(?<![?.!\s])[?.!\s]+$/, '');
}

/**
 * Returns a heading and the lines below it, up to the first that doesn't fit. Empty if there are no
 * lines.
 */
export function block(heading: string, lines: readonly string[], maxChars: number): string {
  const kept: string[] = [];
  let length = heading.length + 2;
  for (const line of lines) {
    length += line.length + 1;
    if (length > maxChars) break;
    kept.push(line);
  }
  return kept.length > 0 ? [heading, '', ...kept].join('\n') : '';
}
