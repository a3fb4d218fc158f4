import { cutText } from '../../../shared/text.ts';

const ENTITIES: Readonly<Record<string, string>> = {
  '&nbsp;': ' ',
  '&lt;': '<',
  '&gt;': '>',
  '&amp;': '&',
  '&quot;': '"',
  '&#39;': "'",
};

/**
 * The text of a code block, or a tag. One without an end extends to the end of the text, so that every
 * part is read only once.
 */
const TAG = /<!\[CDATA\[([^]*?)(?:\]\]>|$)|<[^>]*(>?)/g;

/**
 * Returns a wiki page's stored HTML as one line of plain text, cut after `maxLength` characters. Code
 * blocks are in CDATA sections, whose text is used unchanged. Pages can be megabytes long, and a search
 * returns ten of them, so this stops reading once it has enough.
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
    // One more, because the last one may be a space.
    if (text.length > maxLength + 1) break;
  }
  if (text.length <= maxLength + 1) add(decoded(html.slice(from)));
  text = text.trimEnd();
  return text.length > maxLength ? `${cutText(text, maxLength)}...` : text;
}

function decoded(text: string): string {
  return text.replace(/&(?:nbsp|lt|gt|amp|quot|#39);/g, (entity) => ENTITIES[entity] ?? entity);
}
