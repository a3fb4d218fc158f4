/*
 * Builds the elements of the page and runs the work behind its controls. HTML comes from `el`,
 * which messages, buttons, cards and choices share. A click or a change goes through `runTask`,
 * which locks the control, awaits the task and turns a failure into a toast, whereas a card shows
 * a failure of its content in its own body. Both take the sentence from `reasonOf`. The formatters
 * at the end turn milliseconds into text.
 */
import { NotAvailable } from './bridge.ts';

type Child = Node | string | undefined | false;

/** An element with its properties and children. */
export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  // These are DOM properties, not attributes: a class is given as `className`, and a read-only
  // property such as `dataset` can't be set this way.
  const element = Object.assign(document.createElement(tag), properties);
  // `append` would write "false" or "undefined" as text. Dropping both lets callers pass
  // `condition && el(…)` as a child.
  element.append(...children.filter((child) => child !== undefined && child !== false));
  return element;
}

const ICONS = {
  live: 'M4 10v4M8 7v10M12 4v16M16 8v8M20 10v4',
  meetings: 'M6 4h9l3 3v13H6zM9 11h6M9 15h6',
  project: 'M12 4l8 4-8 4-8-4zM4 12l8 4 8-4M4 16l8 4 8-4',
  voices: 'M12 12a4 4 0 1 0 0-8 4 4 0 0 0 0 8zM4 20c1-4 4-6 8-6s7 2 8 6',
  settings: 'M4 7h9M17 7h3M4 17h3M11 17h9M15 5v4M9 15v4',
  minimise: 'M6 12h12',
  maximise: 'M6 6h12v12H6z',
  close: 'M7 7l10 10M17 7L7 17',
  play: 'M8 5l11 7-11 7z',
  stop: 'M7 7h10v10H7z',
  spark: 'M12 4l2 6 6 2-6 2-2 6-2-6-6-2 6-2z',
  ask: 'M9 9a3 3 0 1 1 4 3c-1 .5-1 1-1 2M12 17.5v.5',
} as const;
export type IconName = keyof typeof ICONS;

export function icon(name: IconName): SVGSVGElement {
  const space = 'http://www.w3.org/2000/svg';
  // Needs the SVG namespace: `document.createElement('svg')` would give an unknown HTML element
  // that draws nothing.
  const svg = document.createElementNS(space, 'svg');
  svg.setAttribute('viewBox', '0 0 24 24');
  // Set as an attribute because `className` of an SVG element is an object, not a string.
  svg.setAttribute('class', 'icon');
  svg.setAttribute('aria-hidden', 'true');
  const path = document.createElementNS(space, 'path');
  path.setAttribute('d', ICONS[name]);
  svg.append(path);
  return svg;
}

/** What went wrong, in a sentence for the engineer. */
export function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

const toasts = el('div', { className: 'toasts', role: 'status', ariaLive: 'polite' });

/** A short message that goes away by itself. */
export function toast(text: string, kind: 'info' | 'error' = 'info'): void {
  // Attached with the first message, and beside the body, so replacing the body's content doesn't
  // remove it.
  if (!toasts.isConnected) document.documentElement.append(toasts);
  const message = el('p', { className: `toast ${kind}` }, text);
  toasts.append(message);
  setTimeout(() => message.remove(), kind === 'error' ? 9000 : 4000);
}

/** A button that runs one task at a time, and says what failed. */
export function taskButton(
  label: string,
  task: () => Promise<unknown>,
  className = 'button',
): HTMLButtonElement {
  const button = el('button', { type: 'button', className }, label);
  button.addEventListener('click', () => void runTask(button, task));
  return button;
}

/** Runs the task with the control disabled meanwhile; a failure becomes a message. */
export async function runTask(
  control: HTMLButtonElement | HTMLInputElement | HTMLSelectElement | HTMLFieldSetElement,
  task: () => Promise<unknown>,
): Promise<void> {
  // The disabled state is the lock. It is set before the first `await`, so a second call during
  // the task returns without running its own.
  if (control.disabled) return;
  control.disabled = true;
  try {
    // Awaited inside the `try`, so that a rejected promise is caught as well, and the control is
    // released only when the task has settled.
    await task();
  } catch (error) {
    toast(reasonOf(error), 'error');
  } finally {
    control.disabled = false;
  }
}

export interface Card {
  readonly element: HTMLElement;
  /** Asks for the content again; the old one stays until the new one is there. */
  refresh(): Promise<void>;
}

/** A part of a panel whose content the program gives. An empty title or intro isn't shown. */
export function card(title: string, intro: string, content: () => Promise<Child[]>): Card {
  const body = el('div', { className: 'card-body' });
  const element = el(
    'section',
    { className: 'card' },
    (title !== '' || intro !== '') &&
      el('header', {}, title !== '' && el('h2', {}, title), intro !== '' && quiet(intro)),
    body,
  );
  // The number of the newest request. If request 1 is slow and request 2 starts meanwhile, this is
  // 2, and whatever 1 brings later is dropped.
  let latest = 0;
  const refresh = async (): Promise<void> => {
    const request = ++latest;
    let children: Child[];
    try {
      children = await content();
    } catch (error) {
      // An operation that isn't available gets a quiet sentence and no button, other failures a
      // way to try again. Either way `refresh` handles the error itself, so its callers see no
      // rejection from `content`.
      children =
        error instanceof NotAvailable
          ? [el('p', { className: 'quiet' }, 'Not available yet.')]
          : [
              el('p', { className: 'problem' }, reasonOf(error)),
              taskButton('Try again', refresh, 'button small'),
            ];
    }
    if (request !== latest) return;
    body.replaceChildren(...children.filter((child) => child !== undefined && child !== false));
  };
  // The body is empty until somebody calls `refresh`; creating a card doesn't ask for its content.
  return { element, refresh };
}

export function quiet(text: string): HTMLElement {
  return el('p', { className: 'quiet' }, text);
}

/** One of a few choices, as a row of buttons that the arrow keys move through. */
export function choices<Value extends string>(
  label: string,
  options: readonly { value: Value; label: string; hint?: string }[],
  chosen: Value,
  choose: (value: Value) => Promise<void>,
): HTMLFieldSetElement {
  // Radio buttons of one name exclude each other, so two groups with the same name would clear
  // each other's choice.
  const name = `choice-${crypto.randomUUID()}`;
  const group = el('fieldset', { className: 'choices' }, el('legend', {}, label));
  for (const option of options) {
    const input = el('input', {
      type: 'radio',
      name,
      value: option.value,
      checked: option.value === chosen,
    });
    // Locks the whole fieldset, and with it each of its radio buttons, until the choice has been
    // dealt with.
    input.addEventListener('change', () => void runTask(group, () => choose(option.value)));
    group.append(
      el(
        'label',
        {},
        input,
        el('strong', {}, option.label),
        option.hint !== undefined && el('span', {}, option.hint),
      ),
    );
  }
  return group;
}

const CLOCK = new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit' });
const DAY = new Intl.DateTimeFormat(undefined, {
  weekday: 'short',
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
});

export const clockTime = (ms: number): string => CLOCK.format(ms);
export const dayAndTime = (ms: number): string => DAY.format(ms);

/** A running time as "4:07" or "1:04:07". */
export function duration(ms: number): string {
  // Part seconds are cut off and negative times count as 0. 3,847,000 ms are 3847 seconds: 1 hour,
  // 64 % 60 = 4 minutes and 7 seconds, hence "1:04:07".
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const two = (value: number): string => String(value).padStart(2, '0');
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor(seconds / 60) % 60;
  return hours > 0
    ? `${hours}:${two(minutes)}:${two(seconds % 60)}`
    : `${minutes}:${two(seconds % 60)}`;
}
