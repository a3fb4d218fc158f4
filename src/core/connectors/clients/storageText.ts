import { cutText } from '../../../shared/text.ts';

const ENTITIES: Readonly<Record<string, string>> = {
  '&nbsp;': ' ',
  '&lt;': '<',
  '&gt;': '>',
  '&amp;': '&',
  '&quot;': '"',
  '&#39;': "'",
};

/** A code block's text, or a tag. What never ends is taken to the end, so that each part is read once. */
const TAG = /<!\[CDATA\[([^]*?)(?:\]\]>|$)|<[^>]*(>?)/g;

/**
 * A wiki page's stored HTML as one line of plain text, cut after `maxLength` characters. Code blocks
 * stand in CDATA sections, whose text is taken as it is. Pages have megabytes, and a search brings ten of
 * them: no more is read than is given.
 */
export function htmlToSummary(html: string, maxLength: number): string {
  let text = '';
  let isAfterBlank = true;
  let from = 0;
  const add = (piece: string): void => {
    if (piece === '') return;
    const line = piece.replace(/\s+/g, ' ');
    text += isAfterBlank && line.startsWith(' ') ? line.slice(1) : line;
    isAfterBlank = line.endsWith(' ');
  };
  for (const { 0: tag, 1: code, 2: end, index } of html.matchAll(TAG)) {
    add(decoded(html.slice(from, index)));
    add(code ?? (end ? ' ' : decoded(tag)));
    from = index + tag.length;
    // One more may be a blank at the end.
    if (text.length > maxLength + 1) break;
  }
  if (text.length <= maxLength + 1) add(decoded(html.slice(from)));
  text = text.trimEnd();
  return text.length > maxLength ? `${cutText(text, maxLength)}...` : text;
}

function decoded(text: string): string {
  return text.replace(/&(?:nbsp|lt|gt|amp|quot|#39);/g, (entity) => ENTITIES[entity] ?? entity);
}
