import { type Child, el } from './ui.ts';

export type Block =
  | { readonly kind: 'text' | 'heading' | 'code'; readonly text: string }
  | { readonly kind: 'points'; readonly items: readonly string[] }
  /** `first` is the number of the first one: an answer can begin with "57." and mean it. */
  | { readonly kind: 'steps'; readonly items: readonly string[]; readonly first: number };

const FENCE = /^\s*```/;
const HEADING = /^#{1,6}\s+/;
const POINT = /^\s*[-*•]\s+/;
const STEP = /^\s*(\d+)[.)]\s+/;

/** The parts of a model's answer, as far as models use Markdown. What isn't known stays text. */
export function blocksOf(markdown: string): Block[] {
  const blocks: Block[] = [];
  let open: { kind: Block['kind']; lines: string[]; first: number } | undefined;
  const close = (): void => {
    if (open) blocks.push(blockOf(open.kind, open.lines, open.first));
    open = undefined;
  };
  const add = (kind: Block['kind'], line: string): void => {
    if (open?.kind !== kind) close();
    open ??= { kind, lines: [], first: Number(STEP.exec(line)?.[1]) };
    open.lines.push(kind === 'steps' ? line.replace(STEP, '') : line);
  };
  let isFenced = false;
  for (const line of markdown.trim().split('\n')) {
    if (FENCE.test(line)) {
      isFenced = !isFenced;
      close();
    } else if (isFenced) add('code', line);
    // Columns stand below each other there.
    else if (line.startsWith('|')) add('code', line);
    else if (line.trim() === '') close();
    else if (HEADING.test(line)) {
      close();
      blocks.push({ kind: 'heading', text: line.replace(HEADING, '') });
    } else if (POINT.test(line)) add('points', line.replace(POINT, ''));
    else if (STEP.test(line)) add('steps', line);
    else if (open?.kind === 'points' || open?.kind === 'steps') {
      open.lines.push(`${open.lines.pop()} ${line.trim()}`);
    } else add('text', line.trim());
  }
  close();
  return blocks;
}

function blockOf(kind: Block['kind'], lines: readonly string[], first: number): Block {
  if (kind === 'points') return { kind, items: lines };
  if (kind === 'steps') return { kind, items: lines, first };
  return { kind, text: lines.join('\n') };
}

/** A model's answer as elements: nothing in it can run. */
export function markdown(text: string): HTMLElement[] {
  return blocksOf(text).map((block) => {
    switch (block.kind) {
      case 'points':
        return el('ul', { className: block.kind }, ...itemsOf(block));
      case 'steps':
        return el('ol', { className: block.kind, start: block.first }, ...itemsOf(block));
      case 'code':
        return el('pre', { tabIndex: 0 }, block.text);
      case 'heading':
        return el('h2', {}, ...wordsOf(block.text));
      case 'text':
        return el('p', {}, ...wordsOf(block.text));
    }
  });
}

const itemsOf = ({ items }: { readonly items: readonly string[] }): HTMLElement[] =>
  items.map((item) => el('li', {}, ...wordsOf(item)));

const SPECIAL =
  /(`[^`\n]+`|\*\*[^*\n]+\*\*|\*(?!\s)[^*\n]+(?<!\s)\*|\[[^\]\n]+\]\(https?:\/\/[^\s)]+\)|https?:\/\/[^\s<>)]+)/;

/** One line with its emphasis, code and links. */
export function wordsOf(text: string): Child[] {
  return text.split(SPECIAL).map((part, index) => {
    if (index % 2 === 0) return part;
    if (part.startsWith('`')) return el('code', {}, part.slice(1, -1));
    if (part.startsWith('**')) return el('strong', {}, part.slice(2, -2));
    if (part.startsWith('*')) return el('em', {}, part.slice(1, -1));
    const [, name = part, href = part] = /^\[(.+)\]\((.+)\)$/.exec(part) ?? [];
    // The name is the model's, and may promise another place.
    return el('a', { href, title: href, target: '_blank', rel: 'noreferrer' }, name);
  });
}
