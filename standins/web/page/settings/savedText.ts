import { type Child, el, reasonOf } from '../ui.ts';

/**
 * Returns the content of a group: the field, and what became of its text. Every change is saved
 * immediately, because the window may be closed at any moment.
 */
export function savedText(
  field: HTMLInputElement | HTMLTextAreaElement,
  load: () => Promise<string>,
  /** Returns a message for the engineer. */
  save: (text: string) => Promise<string>,
): () => Promise<Child[]> {
  const result = el('p', { role: 'status' });
  const say = (text: string, className: string): void => {
    // Screen readers would read an unchanged message again after every letter.
    if (result.textContent === text) return;
    result.textContent = text;
    result.className = className;
  };
  field.addEventListener('input', () => {
    save(field.value).then(
      (message) => say(message, 'quiet'),
      (error: unknown) => say(reasonOf(error), 'problem'),
    );
  });
  return async () => {
    const text = await load();
    if (document.activeElement !== field) field.value = text;
    return [field, result];
  };
}
