import { el, refocus } from './elements.ts';
import { reasonOf, toast } from './messages.ts';

/** Returns a button that runs one task at a time, and shows any failure. */
export function taskButton(
  label: string,
  task: () => Promise<unknown>,
  { className = '', ariaLabel }: { className?: string; ariaLabel?: string } = {},
): HTMLButtonElement {
  const button = el('button', { type: 'button', className: `button ${className}` }, label);
  if (ariaLabel !== undefined) button.ariaLabel = ariaLabel;
  button.addEventListener('click', () => void runTask(button, task));
  return button;
}

type Control = HTMLButtonElement | HTMLInputElement | HTMLSelectElement | HTMLFieldSetElement;

/** Removes the message about each control's last failure. */
const failures = new WeakMap<Control, () => void>();

/** With `disabled`, a control loses the focus. Only a button can do without, because it has no state. */
function setBusy(control: Control, isBusy: boolean): void {
  if (control instanceof HTMLButtonElement) control.ariaDisabled = isBusy ? 'true' : null;
  else control.disabled = isBusy;
}

/** Runs the task with the control disabled. A failure becomes a message, until the next attempt. */
export async function runTask(control: Control, task: () => Promise<unknown>): Promise<void> {
  if (control.disabled || control.ariaDisabled === 'true') return;
  const focused = document.activeElement;
  setBusy(control, true);
  failures.get(control)?.();
  try {
    await task();
  } catch (error) {
    failures.set(control, toast(reasonOf(error), 'error'));
  } finally {
    setBusy(control, false);
    // The task may have hidden or removed the control.
    const next = control.checkVisibility() ? focused : document.querySelector('main:not([hidden])');
    if (control.contains(focused) && next) refocus(next as HTMLElement);
  }
}
