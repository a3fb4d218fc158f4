import { asRecord } from '../../../shared/input.ts';

/** The nodes that end a line. */
const LINES: readonly unknown[] = [
  'paragraph',
  'heading',
  'listItem',
  'blockquote',
  'codeBlock',
  'tableRow',
  'rule',
];

/** Plain text of a document in Atlassian's format, or of what was a plain text already. */
export function adfToText(description: unknown): string {
  if (typeof description === 'string') return description.trim();
  return textOf(description)
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function textOf(node: unknown): string {
  const { text, content, type } = asRecord(node);
  const own = typeof text === 'string' ? text : '';
  const children = Array.isArray(content) ? content.map(textOf).join('') : '';
  return `${own}${children}${LINES.includes(type) ? '\n' : ''}`;
}
