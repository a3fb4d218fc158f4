import { type Child, el } from './ui.ts';

/** What one of the two says in a conversation between the engineer and Kelvo. */
export function turnView(speaker: 'You' | 'Kelvo', ...words: Child[]): HTMLElement {
  return el(
    'div',
    { className: speaker === 'You' ? 'turn mine' : 'turn' },
    el('p', { className: 'who' }, el('strong', {}, speaker)),
    ...words,
  );
}
