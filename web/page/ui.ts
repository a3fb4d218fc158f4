import { NotAvailable } from './bridge.ts';
import { icon, type IconName } from './icons.ts';
import { isFromRight } from './writingDirection.ts';

export type Child = Node | string | undefined | false;

const present = (children: readonly Child[]): (Node | string)[] =>
  children.filter((child) => child !== undefined && child !== false);

/** Returns an element with these properties and children. */
export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties);
  fill(element, ...children);
  return element;
}

export const quiet = (...children: Child[]): HTMLElement =>
  el('p', { className: 'quiet' }, ...children);

/** Replaces the content of an element. If that is a line of text, the element takes its direction. */
export function fill(element: HTMLElement, ...children: Child[]): void {
  element.replaceChildren(...present(children));
  const isLine = children.some((child) => typeof child === 'string');
  if (isLine && isFromRight(element.textContent)) element.dir = 'rtl';
  else element.removeAttribute('dir');
}

/** Returns what went wrong, in a sentence for the engineer. */
export function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** For a failure that the user doesn't need to know about. */
export function note(error: unknown): void {
  console.warn(reasonOf(error));
}

/** The focused element may be gone. The keyboard then continues from the start of this place. */
export function refocus(place: HTMLElement): void {
  const { activeElement } = document;
  if (activeElement === document.body || !activeElement?.checkVisibility()) place.focus();
}

let toasts: HTMLElement | undefined;

/**
 * Shows a short message that disappears automatically, or when the returned function is called because
 * it is no longer true.
 */
export function toast(text: string, kind: 'info' | 'error' = 'info'): () => void {
  if (!toasts) {
    toasts = el('div', { className: 'toasts', role: 'status' });
    document.documentElement.append(toasts);
  }
  const message = el('p', { className: kind === 'error' ? 'problem' : '' }, text);
  toasts.append(message);
  const remove = (): void => message.remove();
  // Long enough to be read.
  setTimeout(remove, Math.max(kind === 'error' ? 9000 : 4000, text.length * 60));
  return remove;
}

/** Shows a problem below every place until the user, or the returned function, dismisses it. */
export function notice(text: string, onDismissed: () => void): () => void {
  const dismiss = (): void => {
    if (!message.isConnected) return;
    message.remove();
    onDismissed();
  };
  const message = el(
    'div',
    {},
    el('p', {}, text),
    taskButton('Dismiss', async () => dismiss()),
  );
  document.querySelector('.notices')?.append(message);
  return dismiss;
}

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

/** Runs the task with the control disabled. A failure becomes a message, until the next attempt. */
export async function runTask(control: Control, task: () => Promise<unknown>): Promise<void> {
  if (control.disabled) return;
  const focused = document.activeElement;
  control.disabled = true;
  failures.get(control)?.();
  try {
    await task();
  } catch (error) {
    failures.set(control, toast(reasonOf(error), 'error'));
  } finally {
    control.disabled = false;
    if (control.contains(focused)) {
      // A control loses the focus when it is disabled.
      if (document.activeElement === document.body) (focused as HTMLElement).focus();
      // The task may have hidden or removed it.
      const place = document.querySelector<HTMLElement>('main:not([hidden])');
      if (place) refocus(place);
    }
  }
}

export interface Group {
  readonly element: HTMLElement;
  /** Requests the content again. The old content stays until the new one arrives. */
  refresh(): Promise<void>;
}

/** Returns a heading with the program's content below it. An empty intro isn't shown. */
export function group(
  title: string,
  intro: string,
  content: () => Promise<Child[]>,
  action?: HTMLElement,
): Group {
  const body = el('div');
  const element = el(
    'section',
    { className: 'group', ariaLabel: title },
    el('header', {}, el('div', {}, el('h2', {}, title), intro !== '' && quiet(intro)), action),
    body,
  );
  return { element, refresh: filler(body, content) };
}

/**
 * Returns a function that fills the element with the program's content, or with the reason why there is
 * none.
 */
export function filler(element: HTMLElement, content: () => Promise<Child[]>): () => Promise<void> {
  let latest = 0;
  const refresh = async (): Promise<void> => {
    const request = ++latest;
    let children: Child[];
    try {
      children = await content();
    } catch (error) {
      children =
        error instanceof NotAvailable
          ? [quiet('Not available yet.')]
          : [el('p', { className: 'problem' }, reasonOf(error)), taskButton('Try again', refresh)];
    }
    if (request !== latest) return;
    const row = [...element.querySelectorAll('li')].findIndex((item) =>
      item.matches(':focus-within'),
    );
    const place = element.matches(':focus-within') && element.closest('main');
    fill(element, ...children);
    // The keyboard continues where it was.
    element.querySelectorAll('li')[row]?.querySelector<HTMLElement>('button, a')?.focus();
    if (place) refocus(place);
  };
  return refresh;
}

/** Returns a few choices with a short description each. The arrow keys move between them. */
export function choices<Value extends string>(
  label: string,
  options: readonly { value: Value; label: string; hint: string }[],
  chosen: Value,
  choose: (value: Value) => Promise<unknown>,
): HTMLFieldSetElement {
  const name = `choice-${crypto.randomUUID()}`;
  const set = el('fieldset', { className: 'choices', ariaLabel: label });
  for (const option of options) {
    const input = el('input', {
      type: 'radio',
      name,
      value: option.value,
      checked: option.value === chosen,
    });
    input.addEventListener('change', () => void runTask(set, () => choose(option.value)));
    set.append(
      el(
        'label',
        {},
        input,
        el('strong', {}, option.label),
        el('span', { className: 'quiet' }, option.hint),
      ),
    );
  }
  return set;
}

/** Asks before something that can't be undone. Escape means no. */
export async function confirm(question: string, detail: string, yes: string): Promise<boolean> {
  const dialog = el(
    'dialog',
    { ariaLabel: question },
    el(
      'form',
      { method: 'dialog' },
      el('h2', {}, question),
      quiet(detail),
      el(
        'div',
        { className: 'row' },
        el('button', { className: 'button main', value: 'yes' }, yes),
        el('button', { className: 'button', value: '', autofocus: true }, 'Cancel'),
      ),
    ),
  );
  document.body.append(dialog);
  dialog.showModal();
  await new Promise((resolve) => dialog.addEventListener('close', resolve));
  dialog.remove();
  return dialog.returnValue === 'yes';
}

/** Returns the text with a symbol that says whether all is well. */
export function state(isWell: boolean, text: string): HTMLElement {
  const sign: IconName = isWell ? 'done' : 'warning';
  return el('span', { className: isWell ? 'state' : 'state problem' }, icon(sign), text);
}
