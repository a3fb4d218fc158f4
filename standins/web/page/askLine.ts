import { icon } from './icons.ts';
import { el } from './ui.ts';

export interface AskLine {
  readonly element: HTMLElement;
  focus(): void;
}

/**
 * Stands at the foot of a stage: Enter asks, and "/" leads here from anywhere in its place. `ask` says
 * whether it takes the question; if not, the words stay.
 */
export function createAskLine(ask: (question: string) => boolean, label = 'Ask Kelvo'): AskLine {
  const input = el('input', {
    className: 'field',
    type: 'text',
    autocomplete: 'off',
    ariaLabel: label,
    placeholder: label,
  });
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

// For all of them at once: at most one is in view.
document.addEventListener('keydown', (event) => {
  if (event.key !== '/' || event.ctrlKey || event.metaKey || event.altKey || isTyping()) return;
  const inputs = [...document.querySelectorAll<HTMLInputElement>('.ask input')];
  const shown = inputs.find((input) => input.checkVisibility());
  if (!shown) return;
  event.preventDefault();
  shown.focus();
});

function isTyping(): boolean {
  return document.activeElement?.matches('textarea, select, input:not([type=radio])') === true;
}
