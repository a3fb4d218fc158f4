import { type Child, el } from './ui.ts';

export type Block =
  | { readonly kind: 'text' | 'heading' | 'code'; readonly text: string }
  | { readonly kind: 'points' | 'steps'; readonly items: readonly string[] };

const FENCE = /^\s*```/;
const HEADING = /^#{1,6}\s+/;
const POINT = /^\s*[-*•]\s+/;
const STEP = /^\s*\d+[.)]\s+/;

/** The parts of a model's answer, as far as models use Markdown. What isn't known stays text. */
export function blocksOf(markdown: string): Block[] {
  const blocks: Block[] = [];
  let open: { kind: Block['kind']; lines: string[] } | undefined;
  const close = (): void => {
    if (open) blocks.push(blockOf(open.kind, open.lines));
    open = undefined;
  };
  const add = (kind: Block['kind'], line: string): void => {
    if (open?.kind !== kind) close();
    open ??= { kind, lines: [] };
    open.lines.push(line);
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
    else if (STEP.test(line)) add('steps', line.replace(STEP, ''));
    else if (open?.kind === 'points' || open?.kind === 'steps') {
      open.lines.push(`${open.lines.pop()} ${line.trim()}`);
    } else add('text', line.trim());
  }
  close();
  return blocks;
}

function blockOf(kind: Block['kind'], lines: readonly string[]): Block {
  if (kind === 'points' || kind === 'steps') return { kind, items: lines };
  return { kind, text: lines.join('\n') };
}

/** A model's answer as elements: nothing in it can run. */
export function markdown(text: string): HTMLElement[] {
  return blocksOf(text).map((block) => {
    switch (block.kind) {
      case 'points':
      case 'steps': {
        const items = block.items.map((item) => el('li', {}, ...wordsOf(item)));
        return el(block.kind === 'steps' ? 'ol' : 'ul', { className: block.kind }, ...items);
      }
      case 'code':
        return el('pre', { tabIndex: 0 }, block.text);
      case 'heading':
        return el('h2', {}, ...wordsOf(block.text));
      case 'text':
        return el('p', {}, ...wordsOf(block.text));
    }
  });
}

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
    return el('a', { href, target: '_blank', rel: 'noreferrer' }, name);
  });
}
