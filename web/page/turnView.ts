import { type Child, el } from '../../src/ui/elements.ts';

/** What the engineer or Kelvo says in a conversation between the two. */
export function turnView(speaker: 'You' | 'Kelvo', ...words: Child[]): HTMLElement {
  return el(
    'div',
    { className: speaker === 'You' ? 'turn mine' : 'turn' },
    el('p', { className: 'who' }, el('strong', {}, speaker)),
    ...words,
  );
}
