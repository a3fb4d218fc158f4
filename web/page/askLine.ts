import { el } from '../../src/ui/elements.ts';
import { sendOnEnter } from '../../src/ui/sendOnEnter.ts';
import { icon } from './icons.ts';

interface AskLine {
  readonly element: HTMLElement;
  focus(): void;
}

/**
 * At the bottom of a stage. Enter asks, and "/" moves here from anywhere in the same place. `ask`
 * returns whether it accepts the question; if not, the words stay.
 */
export function createAskLine(ask: (question: string) => boolean, label = 'Ask Kelvo'): AskLine {
  const input = el('textarea', { className: 'field', ariaLabel: label, placeholder: label });
  sendOnEnter(input);
  input.setAttribute('aria-keyshortcuts', '/');
  const element = el(
    'form',
    { className: 'ask' },
    el('label', {}, input, el('kbd', { ariaHidden: 'true' }, '/')),
    el('button', { className: 'button', ariaLabel: 'Ask' }, icon('send')),
  );
  element.addEventListener('submit', (event) => {
    event.preventDefault();
    const question = input.value.trim();
    if (question !== '' && ask(question)) input.value = '';
    input.focus();
  });
  return { element, focus: () => input.focus() };
}

// One listener for all of them, since at most one is visible.
document.addEventListener('keydown', (event) => {
  if (event.key !== '/' || event.ctrlKey || event.metaKey || event.altKey || isTyping()) return;
  const inputs = [...document.querySelectorAll<HTMLElement>('.ask textarea')];
  const shown = inputs.find((input) => input.checkVisibility());
  if (!shown) return;
  event.preventDefault();
  shown.focus();
});

function isTyping(): boolean {
  return document.activeElement?.matches('textarea, select, input:not([type=radio])') === true;
}
