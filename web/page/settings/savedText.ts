import { type Child, el } from '../../../src/ui/elements.ts';
import { reasonOf } from '../../../src/ui/messages.ts';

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
  let isSaved = Promise.resolve(true);
  const saveField = (): void => {
    isSaved = save(field.value).then(
      (message) => {
        say(message, 'quiet');
        return true;
      },
      (error: unknown) => {
        say(reasonOf(error), 'problem');
        return false;
      },
    );
  };
  field.addEventListener('input', saveField);
  // Then nothing of it is still being typed.
  field.addEventListener('change', saveField);
  return async () => {
    if (await isSaved) {
      const text = await load();
      if (document.activeElement !== field) field.value = text;
    } else {
      // Only the field has this text, and there may be room for it now.
      saveField();
    }
    return [field, result];
  };
}
