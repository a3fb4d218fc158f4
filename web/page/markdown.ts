import {
  lexer,
  Lexer,
  Marked,
  type MarkedToken,
  type Token,
  type Tokens,
  walkTokens,
} from 'marked';

import { type Child, el } from '../../src/ui/elements.ts';

/** Returns a model's answer, which is Markdown, as elements. HTML in it is shown as text and never runs. */
export function markdown(text: string): Child[] {
  try {
    const tokens = lexer(text);
    levelHeadings(tokens);
    return viewsOf(tokens);
  } catch {
    // Nested too deep for the stack. An answer that throws would keep the chat from opening.
    return [el('p', {}, text)];
  }
}

const ignore = (): undefined => undefined;

/** Points of cards and briefings aren't Markdown: only emphasis, code and links in them are formatted. */
const POINT_OPTIONS = new Marked({
  tokenizer: {
    escape: ignore,
    tag: ignore,
    reflink: ignore,
    br: ignore,
    del: ignore,
    // `false` falls back to the package's own tokenizer.
    emStrong: (rest) => (rest.startsWith('*') ? false : undefined),
    link: (rest) => (/^\[[^\]]+\]\(https?:/.test(rest) ? false : undefined),
  },
}).defaults;

/** Returns one point of a card or a briefing, with its emphasis, code and links. */
export function wordsOf(text: string): Child[] {
  return viewsOf(Lexer.lexInline(text, POINT_OPTIONS));
}

/** Makes the headings follow the page's `h1` without skipping a level. */
function levelHeadings(tokens: Token[]): void {
  const above: number[] = [];
  void walkTokens(tokens, (token) => {
    if (token.type !== 'heading') return;
    while ((above.at(-1) ?? 0) >= token.depth) above.pop();
    above.push(token.depth);
    token.depth = Math.min(above.length + 1, 6);
  });
}

const viewsOf = (tokens: readonly Token[]): Child[] => (tokens as MarkedToken[]).flatMap(viewOf);

function viewOf(token: MarkedToken): Child | Child[] {
  switch (token.type) {
    case 'paragraph':
      return el('p', {}, ...viewsOf(token.tokens));
    case 'heading':
      return el(`h${token.depth as 2}`, {}, ...viewsOf(token.tokens));
    case 'list':
      return listView(token);
    case 'checkbox':
      return token.checked ? '☑ ' : '☐ ';
    case 'code':
      return el('pre', { tabIndex: 0 }, token.text);
    case 'table':
      return tableView(token);
    case 'blockquote':
      return el('blockquote', {}, ...viewsOf(token.tokens));
    case 'hr':
      return el('hr');
    case 'strong':
    case 'em':
    case 'del':
      return el(token.type, {}, ...viewsOf(token.tokens));
    case 'codespan':
      return el('code', {}, token.text);
    case 'br':
      return el('br');
    case 'link':
      return linkView(token, viewsOf(token.tokens));
    case 'image':
      return linkView(token, [token.text]);
    case 'html':
      return token.block ? el('p', {}, token.text.trim()) : token.text;
    case 'escape':
      return token.text;
    case 'text':
      return token.tokens ? viewsOf(token.tokens) : decodeEntities(token.text);
    default:
      return undefined;
  }
}

function listView({ ordered, start, items }: Tokens.List): HTMLElement {
  const views = items.map(({ task, tokens }) =>
    el('li', task ? { className: 'task' } : {}, ...viewsOf(tokens)),
  );
  return ordered
    ? el('ol', { className: 'steps', start: Number(start) }, ...views)
    : el('ul', { className: 'points' }, ...views);
}

function tableView({ header, rows }: Tokens.Table): HTMLElement {
  const rowView = (cells: readonly Tokens.TableCell[]): HTMLElement =>
    el('tr', {}, ...cells.map(cellView));
  return el(
    'div',
    { className: 'table', tabIndex: 0 },
    el('table', {}, el('thead', {}, rowView(header)), el('tbody', {}, ...rows.map(rowView))),
  );
}

function cellView({ header, align, tokens }: Tokens.TableCell): HTMLElement {
  const cell = el(header ? 'th' : 'td', {}, ...viewsOf(tokens));
  cell.style.textAlign = align ?? '';
  return cell;
}

/** Returns a link to a web page. Any other address, such as a path in the code, is shown as text. */
function linkView({ href, text }: Tokens.Link | Tokens.Image, name: Child[]): Child[] {
  const address = decodeEntities(href).replace(/^mailto:/, '');
  const shown = text === '' ? [address] : name;
  if (!/^https?:\/\//i.test(address)) {
    return [...shown, text !== '' && text !== address && ` (${address})`];
  }
  // The model chose the name, which may hide where the link leads.
  const link = { href: address, title: address, target: '_blank', rel: 'noreferrer' };
  return [el('a', link, ...shown)];
}

/** The named entities that models use. The page may not turn text into markup, which would know them all. */
const ENTITIES = new Map(
  Object.entries({
    amp: '&',
    apos: "'",
    bull: '•',
    copy: '©',
    deg: '°',
    euro: '€',
    ge: '≥',
    gt: '>',
    harr: '↔',
    hellip: '…',
    larr: '←',
    le: '≤',
    lt: '<',
    mdash: '—',
    middot: '·',
    nbsp: '\u00A0',
    ndash: '–',
    ne: '≠',
    plusmn: '±',
    pound: '£',
    quot: '"',
    rarr: '→',
    sect: '§',
    times: '×',
  }),
);

/** Replaces HTML entities such as `&rarr;` with their characters. Unknown ones stay as they are. */
function decodeEntities(text: string): string {
  return text.replace(/&(?:#(?:x([\da-f]+)|(\d+))|(\w+));/gi, (entity, hex, decimal, name) => {
    if (name) return ENTITIES.get(name) ?? entity;
    const code = hex ? parseInt(hex, 16) : Number(decimal);
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : entity;
  });
}
