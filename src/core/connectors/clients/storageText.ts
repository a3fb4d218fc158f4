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

/** Elements without text that show an attribute instead. */
const SHOWN = [
  /^<time\s.*?\bdatetime="([^"]*)/s,
  /^<ac:emoticon\s.*?\bac:emoji-fallback="([^"]*)/s,
  /^<ac:emoticon\s.*?\bac:name="([^"]*)/s,
];

/** What a link leads to, or a picture shows. Links may also have words of their own. */
const TARGETS = [
  /^<ri:(?:page|blog-post)\s.*?\bri:content-title="([^"]*)/s,
  /^<ac:image\s.*?\bac:alt="([^"]*)/s,
  /^<ri:attachment\s.*?\bri:filename="([^"]*)/s,
];

/**
 * Returns a wiki page's stored HTML as one line of plain text, cut after `maxLength` characters. Code
 * blocks are in CDATA sections, whose text is used unchanged. A link's own words are followed by the
 * title of the page that it leads to. Pages can be megabytes long, and a search returns ten of them, so
 * this stops reading once it has enough.
 */
export function htmlToSummary(html: string, maxLength: number): string {
  let text = '';
  let isAfterBlank = true;
  let from = 0;
  /** What the current link leads to, and its own words so far. */
  let target = '';
  let words = '';
  const add = (piece: string): void => {
    if (piece === '') return;
    const line = piece.replace(/\s+/g, ' ');
    text += isAfterBlank && line.startsWith(' ') ? line.slice(1) : line;
    words += line;
    isAfterBlank = line.endsWith(' ');
  };
  for (const { 0: tag, 1: code, 2: end, index } of html.matchAll(TAG)) {
    add(decoded(html.slice(from, index)));
    add(code ?? (end ? ` ${attributeOf(tag, SHOWN)} ` : decoded(tag)));
    if (target === '') {
      // A page contains only the ids of the people that it mentions.
      target = tag.startsWith('<ri:user') ? '@someone' : attributeOf(tag, TARGETS);
      words = '';
    } else if (tag.startsWith('</')) {
      const own = words.trim();
      if (own !== target) add(own === '' ? `${target} ` : `(${target}) `);
      target = '';
    }
    from = index + tag.length;
    // One more, because the last one may be a space.
    if (text.length > maxLength + 1) break;
  }
  if (text.length <= maxLength + 1) add(decoded(html.slice(from)));
  text = text.trimEnd();
  return text.length > maxLength ? `${cutText(text, maxLength)}...` : text;
}

/** Returns an empty string if the tag has none of the attributes. */
function attributeOf(tag: string, patterns: readonly RegExp[]): string {
  for (const pattern of patterns) {
    const value = pattern.exec(tag)?.[1];
    if (value) return decoded(value).trim();
  }
  return '';
}

function decoded(text: string): string {
  return text.replace(/&(?:nbsp|lt|gt|amp|quot|#39);/g, (entity) => ENTITIES[entity] ?? entity);
}
