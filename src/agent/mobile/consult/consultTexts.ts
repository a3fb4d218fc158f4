import { cutText } from '../../../shared/text.ts';

/** As much of a question as is compared with others: in a longer one that takes far too long. */
export const QUESTION_MAX_CHARS = 1000;

/** A markdown text as one line, without headings' marks and bold print. */
export function oneLine(text: string): string {
  return text
    .replaceAll(/^#{1,6}\s+/gm, '')
    .replaceAll(/\*\*([^*]+)\*\*/g, '$1')
    .replaceAll(/\s+/g, ' ')
    .trim();
}

/** Its beginning, at most `max` characters with the ellipsis. */
export function gist(text: string, max: number): string {
  const line = oneLine(text);
  return line.length <= max ? line : `${cutText(line, max - 1).trimEnd()}…`;
}

/** By which two wordings of a question are the same one. */
export function normalForm(question: string): string {
  return question
    .trim()
    .toLowerCase()
    .replace(/[?.!\s]+$/, '');
}

/** A heading and the lines below it that fit before the first that doesn't; empty without any. */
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
