/** Returns the page's element with that id. */
export function part<Part extends HTMLElement = HTMLElement>(id: string): Part {
  return document.getElementById(id) as Part;
}

/**
 * Creates an element with properties and children. Texts are only ever added as text, never as HTML.
 */
export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}

const TOAST_MS = 4000;

export function toast(text: string): void {
  const message = el('p', {}, text);
  part('toasts').append(message);
  setTimeout(() => message.remove(), TOAST_MS);
}

interface Reply {
  readonly ok: boolean;
  readonly error?: string;
}

/**
 * Returns the reply if the program did what was asked, otherwise undefined. If `failure` is given,
 * shows the program's own error message, or `failure` if there is no message.
 */
export async function done<Some extends Reply>(
  request: Promise<Some>,
  failure?: string,
): Promise<(Some & { readonly ok: true }) | undefined> {
  const reply = await request.catch((error: unknown): Reply => ({
    ok: false,
    error: String(error),
  }));
  if (reply.ok) return reply as Some & { ok: true };
  if (failure !== undefined) toast(reply.error || failure);
  return undefined;
}

/** Makes a button do its task at each click, but only once at a time. */
export function onClick(id: string, task: () => Promise<unknown>): void {
  const button = part<HTMLButtonElement>(id);
  button.addEventListener('click', () => void busy(button, task));
}

/** How many reasons there are for a button to be unavailable. */
const holds = new WeakMap<HTMLButtonElement, number>();

/** Disables the button, and makes it look disabled, until the returned function is called. */
function hold(button: HTMLButtonElement): () => void {
  const add = (change: 1 | -1) => {
    const left = (holds.get(button) ?? 0) + change;
    holds.set(button, left);
    // With `disabled`, it would lose the keyboard's focus.
    button.ariaDisabled = left > 0 ? 'true' : null;
  };
  add(1);
  return () => add(-1);
}

/** Does the task, and makes the button unavailable until it is done. */
export async function busy(button: HTMLButtonElement, task: () => Promise<unknown>): Promise<void> {
  if (button.ariaDisabled === 'true') return;
  const release = hold(button);
  try {
    await task();
  } finally {
    release();
  }
}

const HOLD_MS = 500;

/**
 * Makes a button unavailable for a moment when it has only just appeared: a click or a held key was
 * meant for what was there before.
 */
export function holdBriefly(...buttons: HTMLButtonElement[]): void {
  for (const button of buttons) setTimeout(hold(button), HOLD_MS);
}
