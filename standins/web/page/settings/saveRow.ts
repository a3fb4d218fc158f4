import { el, reasonOf, taskButton } from '../ui.ts';

/** Returns a button that saves, with the result next to it. */
export function saveRow(label: string, save: () => Promise<string>): HTMLElement {
  const result = el('span', { role: 'status', className: 'quiet' });
  const button = taskButton(label, async () => {
    result.textContent = '';
    try {
      result.textContent = await save();
      result.className = 'quiet';
    } catch (error) {
      result.textContent = reasonOf(error);
      result.className = 'problem';
    }
  });
  return el('div', { className: 'row' }, button, result);
}
