import { NotAvailable } from './bridge.ts';
import { icon, type IconName } from './icons.ts';
import { addressOf } from './ownLinks.ts';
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

/**
 * Replaces content that the user may be at. If what has the focus disappears, the keyboard continues
 * from the heading above.
 */
export function renew(element: HTMLElement, ...children: Child[]): void {
  const focused = document.activeElement as HTMLElement;
  const isHere = element.contains(focused);
  fill(element, ...children);
  if (!isHere || document.activeElement === focused) return;
  const heading = element
    .closest('section, article')
    ?.querySelector<HTMLElement>('h2 > a, h2:not(:has(a))');
  const next = focused.isConnected ? focused : (heading ?? element);
  // This lets a heading have the focus, and changes nothing for a link.
  if (next.tabIndex < 0) next.tabIndex = -1;
  next.focus({ preventScroll: true });
}

/** Returns what went wrong, in a sentence for the engineer. */
export function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** Returns whether part of the element is in the window. */
export function isInView(element: Element | null): boolean {
  if (!element) return false;
  const { top, bottom } = element.getBoundingClientRect();
  return top < innerHeight && bottom > 0;
}

/** For a failure that the user doesn't need to know about. */
export function note(error: unknown): void {
  console.warn(reasonOf(error));
}

/**
 * The focused element may be gone. The keyboard then continues from this place. Nothing scrolls, because
 * the user may be reading elsewhere by now.
 */
export function refocus(place: HTMLElement): void {
  const { activeElement } = document;
  if (activeElement !== document.body && activeElement?.checkVisibility()) return;
  place.focus({ preventScroll: true });
}

let announcements: HTMLElement | undefined;

/**
 * Has a screen reader read a text aloud, once it has finished what it is saying, if what the text is
 * about is visible. Elements that appear on the page would be read in any order, and again later.
 */
export function announce(text: string, about = document.body): void {
  if (text === '' || !about.checkVisibility()) return;
  if (!announcements) {
    announcements = el('div', { className: 'announced', role: 'log' });
    document.documentElement.append(announcements);
  }
  const line = el('p', {}, text);
  // Nothing is read that appears together with its region.
  setTimeout(() => announcements?.append(line), 100);
  setTimeout(() => line.remove(), 5000);
}

let toasts: HTMLElement | undefined;

/**
 * Shows a short message that disappears automatically, or when the returned function is called because
 * it is no longer true.
 */
export function toast(text: string, kind: 'info' | 'error' = 'info'): () => void {
  if (!toasts) {
    toasts = el('div', { className: 'toasts' });
    document.documentElement.append(toasts);
  }
  const message = el('p', { className: kind === 'error' ? 'problem' : '' }, text);
  toasts.append(message);
  announce(text);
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
  announce(text);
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
    const focused = document.activeElement;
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
    const rows = [...element.querySelectorAll('li')];
    const row = rows.findIndex((item) => item.matches(':focus-within'));
    const address = addressOf(document.activeElement ?? element);
    renew(element, ...children);
    // A row that stays was moved into the new list, and has lost the focus.
    const isLost = document.activeElement === document.body;
    if (isLost && focused instanceof HTMLElement && element.contains(focused)) {
      focused.focus({ preventScroll: true });
    }
    if (row < 0) return;
    // The keyboard continues where it was. If a row is gone, the next one's buttons aren't meant.
    const links = [...element.querySelectorAll('a')];
    const now = [...element.querySelectorAll('li')];
    const first = now[row]?.querySelector<HTMLElement>('button, a');
    const next = links.find((link) => addressOf(link) === address);
    (next ?? (now.length === rows.length ? first : undefined))?.focus({ preventScroll: true });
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
