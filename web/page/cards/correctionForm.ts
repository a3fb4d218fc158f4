/*
 * Builds a form with one text field and passes its trimmed text to `save`. The button and the
 * submit event lead to the same `send`, which runs as a task tied to the button. The form doesn't
 * close or clear itself after saving; that is up to the caller.
 */
import { el } from '../../../src/ui/elements.ts';
import { reasonOf } from '../../../src/ui/messages.ts';
import { sendOnEnter } from '../../../src/ui/sendOnEnter.ts';
import { runTask } from '../../../src/ui/tasks.ts';

/**
 * Lets the engineer enter the correct fact, which `save` stores. If that fails, the form says why and
 * keeps the words.
 */
export function createCorrectionForm(
  save: (correction: string) => Promise<void>,
  close: () => void,
): HTMLFormElement {
  const text = el('textarea', { className: 'field', id: 'right', required: true });
  const button = el('button', { className: 'button main' }, 'Save the correction');
  const cancel = el('button', { type: 'button', className: 'button plain' }, 'Cancel');
  const says = el('p', { className: 'problem', role: 'alert', hidden: true });
  const form = el(
    'form',
    { className: 'correct' },
    el('label', { htmlFor: text.id }, 'What’s correct?'),
    text,
    says,
    el(
      'div',
      { className: 'row' },
      button,
      cancel,
      el('span', { className: 'quiet small push' }, 'Kelvo adds it to your project memory.'),
    ),
  );
  const send = (): void =>
    void runTask(button, async () => {
      // A message from an earlier attempt goes away before the next one starts.
      says.hidden = true;
      try {
        await save(text.value.trim());
      } catch (error) {
        says.textContent = `Couldn’t save it: ${reasonOf(error)}`;
        says.hidden = false;
        // The message makes the form taller, which could push the buttons out of view.
        form.scrollIntoView({ block: 'nearest' });
      }
    });
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    // `required` stops an empty field but accepts one with only spaces, which would be saved as an
    // empty text after trimming.
    if (text.value.trim() !== '') send();
  });
  sendOnEnter(text);
  // As the field grows, the buttons below it stay in view.
  text.addEventListener('input', () => form.scrollIntoView({ block: 'nearest' }));
  cancel.addEventListener('click', close);
  return form;
}
