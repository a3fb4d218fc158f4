import { type Child, choice, el, quiet, renew } from '../../src/ui/elements.ts';
import { announce, reasonOf } from '../../src/ui/messages.ts';
import { runTask, taskButton } from '../../src/ui/tasks.ts';
import { NotAvailable } from './bridge.ts';
import { icon, type IconName } from './icons.ts';
import { addressOf } from './ownLinks.ts';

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
    set.append(choice(input, option.label, option.hint));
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
