/*
 * Ties a checkbox to an asynchronous save, so that the box doesn't keep showing a choice whose
 * save failed.
 */
import { el } from '../../../src/ui/elements.ts';
import { runTask } from '../../../src/ui/tasks.ts';

/** Returns a checkbox that saves immediately, and is reset if that fails. */
export function checkRow(
  label: string,
  checked: boolean,
  save: (isChecked: boolean) => Promise<unknown>,
): HTMLElement {
  const box = el('input', { type: 'checkbox', checked });
  box.addEventListener('change', () => {
    const isChecked = box.checked;
    void runTask(box, async () => {
      try {
        await save(isChecked);
      } catch (error) {
        // After a failed tick, isChecked is true, so the box becomes false again. Setting it here
        // fires no change event, so nothing is saved twice.
        box.checked = !isChecked;
        throw error;
      }
    });
  });
  return el('label', { className: 'row' }, box, label);
}
