import { cutText } from '../../shared/text.ts';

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
 * stand in CDATA sections, whose text is taken as it is.
 */
export function htmlToSummary(html: string, maxLength: number): string {
  const text = html
    .replace(TAG, (tag: string, code?: string, end?: string) => {
      if (code !== undefined) return code.replaceAll('&', '&amp;');
      return end ? ' ' : tag;
    })
    .replace(/&(?:nbsp|lt|gt|amp|quot|#39);/g, (entity) => ENTITIES[entity] ?? entity)
    .replace(/\s+/g, ' ')
    .trim();
  return text.length > maxLength ? `${cutText(text, maxLength)}...` : text;
}
