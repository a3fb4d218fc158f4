import { asRecord, textField, type UnknownRecord } from '../../../shared/input.ts';

/** The nodes that end a line. */
const LINES: readonly unknown[] = [
  'paragraph',
  'heading',
  'listItem',
  'taskItem',
  'decisionItem',
  'blockquote',
  'codeBlock',
  'tableRow',
  'caption',
  'blockCard',
  'embedCard',
  'hardBreak',
  'rule',
];

/**
 * Returns the plain text of a document in Atlassian's format. Text that already is plain is returned
 * unchanged.
 */
export function adfToText(description: unknown): string {
  if (typeof description === 'string') return description.trim();
  return textOf(description)
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function textOf(value: unknown): string {
  const node = asRecord(value);
  const { content, type } = node;
  const children = Array.isArray(content) ? content.map(textOf).join('') : '';
  return `${ownText(node)}${children}${LINES.includes(type) ? '\n' : ''}`;
}

/** Returns what the node itself shows. Many nodes store that in their attributes. */
function ownText(node: UnknownRecord): string {
  const attributes = asRecord(node['attrs']);
  switch (node['type']) {
    case 'mention':
    case 'status':
      return textField(attributes, 'text') ?? '';
    case 'emoji':
      return textField(attributes, 'text') || (textField(attributes, 'shortName') ?? '');
    case 'date':
      return dayOf(attributes['timestamp']);
    case 'inlineCard':
    case 'blockCard':
    case 'embedCard':
      return textField(attributes, 'url') ?? '';
    case 'expand':
    case 'nestedExpand':
      return `${textField(attributes, 'title') ?? ''}\n`;
    default:
      return textField(node, 'text') ?? '';
  }
}

/** A date is stored as the milliseconds of its midnight in UTC. */
function dayOf(timestamp: unknown): string {
  const date = new Date(Number(timestamp) || Number.NaN);
  return Number.isNaN(date.getTime()) ? '' : date.toISOString().slice(0, 10);
}
