import { el, refocus } from './elements.ts';
import { showFailure } from './messages.ts';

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

/** How many reasons there are for a control to be unavailable. */
const holds = new WeakMap<Control, number>();

/** Makes the control unavailable until the returned function is called. */
function hold(control: Control): () => void {
  const add = (change: 1 | -1): void => {
    const left = (holds.get(control) ?? 0) + change;
    holds.set(control, left);
    // With `disabled`, a control loses the focus. Only a button can do without, because it has no state.
    if (control instanceof HTMLButtonElement) control.ariaDisabled = left > 0 ? 'true' : null;
    else control.disabled = left > 0;
  };
  add(1);
  return () => add(-1);
}

const HOLD_MS = 500;

/**
 * Makes a button unavailable for a moment when it has only just appeared: a click or a held key was
 * meant for what was there before.
 */
export function holdBriefly(...buttons: HTMLButtonElement[]): void {
  for (const button of buttons) setTimeout(hold(button), HOLD_MS);
}

/** Removes the message about each control's last failure. */
const failures = new WeakMap<Control, () => void>();

/**
 * Runs the task with the control unavailable. A failure is shown, and forgotten at the next attempt.
 */
export async function runTask(control: Control, task: () => Promise<unknown>): Promise<void> {
  if (control.disabled || control.ariaDisabled === 'true') return;
  const focused = document.activeElement;
  const release = hold(control);
  failures.get(control)?.();
  try {
    await task();
  } catch (error) {
    failures.set(control, showFailure(error, control));
  } finally {
    release();
    // The task may have hidden or removed the control.
    const next = control.checkVisibility() ? focused : document.querySelector('main:not([hidden])');
    if (control.contains(focused) && next) refocus(next as HTMLElement);
  }
}
